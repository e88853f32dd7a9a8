import { create } from 'zustand';
import type { ContentProject } from '#shared/types/content';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { toastFailure } from '../../../../lib/failure-text';
import { host } from '../../../../lib/host';
import { t } from '../../../../locales/i18n';

interface UnderWay {
  readonly project: ContentProject;
  readonly done: Promise<unknown>;
}

interface AdditionsState {
  readonly all: readonly UnderWay[];
  /** The names of the files that the user fetches, each from a page in a window of its own. */
  readonly pages: readonly string[];
  /** The user wants to go on and has to wait for them. */
  readonly isAwaited: boolean;
}

/** What is still being added to the new server. */
export const useAdditionsUnderWay = create<AdditionsState>()(() => ({
  all: [],
  pages: [],
  isAwaited: false,
}));

const change = (next: (state: AdditionsState) => Partial<AdditionsState>) =>
  useAdditionsUnderWay.setState(next);

/** Shows something until it has been added. */
export function keptInSight<Result>(project: ContentProject, done: Promise<Result>): Promise<Result> {
  const entry = { project, done };
  change(({ all }) => ({ all: [...all, entry] }));
  const end = () => change(({ all }) => ({ all: all.filter((other) => other !== entry) }));
  done.then(end, end);
  return done;
}

/** Keeps in mind that a page is open: that lasts as long as the user wants. */
export async function withDownloadPage<Result>(name: string, work: () => Promise<Result>): Promise<Result> {
  change(({ pages }) => ({ pages: [...pages, name] }));
  try {
    return await work();
  } finally {
    change(({ pages }) => ({ pages: pages.toSpliced(pages.indexOf(name), 1) }));
  }
}

/** The server does without what the user has not fetched yet. */
export function closeDownloadPages(): void {
  if (useAdditionsUnderWay.getState().pages.length === 0) return;
  host()
    .ipc.invoke(IPC_CHANNELS.CANCEL_CF_BROWSER_DOWNLOADS, { context: 'cache' })
    .catch((error) => toastFailure(t('common:cfDownload.failed'), error));
}

/** Without waiting, the server would be made without them. */
export async function additionsDone(): Promise<void> {
  const waiting = () => useAdditionsUnderWay.getState().all.map(({ done }) => done);
  change(() => ({ isAwaited: true }));
  try {
    while (waiting().length > 0) await Promise.allSettled(waiting());
  } finally {
    change(() => ({ isAwaited: false }));
  }
}
