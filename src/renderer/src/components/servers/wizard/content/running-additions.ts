import { create } from 'zustand';
import type { ContentProject } from '#shared/types/content';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { toastFailure } from '../../../../lib/failure-text';
import { host } from '../../../../lib/host';
import { t } from '../../../../locales/i18n';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { waitForStore } from '../../../../stores/wait-for-store';

interface AdditionsState {
  readonly all: readonly { readonly project: ContentProject }[];
  /** The names of files that the user is downloading, each from a page in its own window. */
  readonly pages: readonly string[];
  /** The user has clicked Next and waits for the downloads. */
  readonly isAwaited: boolean;
}

/** The content that is still being added to the new server. */
export const useRunningAdditions = create<AdditionsState>()(() => ({
  all: [],
  pages: [],
  isAwaited: false,
}));

const change = (next: (state: AdditionsState) => Partial<AdditionsState>) =>
  useRunningAdditions.setState(next);

// Content for an earlier choice is not added to the server that the user plans now.
useServerConfigStore.subscribe((now, before) => {
  if (now.attempt !== before.attempt) change(() => ({ all: [] }));
});

/** Shows the project as being added until `done` settles. */
export function trackAddition<Result>(project: ContentProject, done: Promise<Result>): Promise<Result> {
  const entry = { project };
  change(({ all }) => ({ all: [...all, entry] }));
  const end = () => change(({ all }) => ({ all: all.filter((other) => other !== entry) }));
  done.then(end, end);
  return done;
}

/** Lists an open download page, which stays as long as the user wants. */
export async function withDownloadPage<Result>(name: string, work: () => Promise<Result>): Promise<Result> {
  change(({ pages }) => ({ pages: [...pages, name] }));
  try {
    return await work();
  } finally {
    change(({ pages }) => ({ pages: pages.toSpliced(pages.indexOf(name), 1) }));
  }
}

/** Skips the files that the user has not downloaded yet. */
export function closeDownloadPages(): void {
  if (useRunningAdditions.getState().pages.length === 0) return;
  host()
    .ipc.invoke(IPC_CHANNELS.CANCEL_CF_BROWSER_DOWNLOADS, { context: 'cache' })
    .catch((error) => toastFailure(t('common:cfDownload.failed'), error));
}

/**
 * Resolves when nothing is being added any more. Otherwise the server would be created without that content.
 */
export async function waitForAdditions(): Promise<void> {
  change(() => ({ isAwaited: true }));
  await waitForStore(useRunningAdditions, () => useRunningAdditions.getState().all.length === 0);
  change(() => ({ isAwaited: false }));
}
