import type { SignOutWait } from '#shared/types/contract/online/account';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { sendToRenderer } from '../../app/broadcast';
import { getServerListSnapshot } from '../../servers/list';
import { isServerActive, stopExistingServer } from '../../servers/running';
import { onTransferProgress } from '../world-transfer';
import type { HostedWorld } from './hosted-world';
import { hostedWorlds, isShared } from './shared-servers';

/** Time without any progress after which the application stops waiting for uploads. */
const SILENCE_MS = 10_000;

let skip = () => {};
/** The user skips the wait. Unsent changes are uploaded later. */
export const skipUploadWait = (): void => skip();

let wait: SignOutWait = { done: true };

function sendWait(update: SignOutWait): void {
  wait = update;
  sendToRenderer(IPC_CHANNELS.AUTH_SIGN_OUT_WAIT, update);
}

/** Tells a newly loaded page about a wait in progress, so that the user can skip it. */
export function showUploadWait(): void {
  if (!wait.done) sendWait(wait);
}

/** Stops shared servers, because their worlds cannot be uploaded without a signed-in user. */
export async function stopSharedServers(): Promise<void> {
  const active = getServerListSnapshot().filter((server) => isShared(server) && isServerActive(server.id));
  await Promise.all(active.map(({ id }) => stopExistingServer(id, { waitForFullState: true })));
}

const worldsWithTransfers = () =>
  hostedWorlds().filter(({ state, isBusy }) => state === 'finishing' || isBusy);

export const hasPendingTransfers = (): boolean => worldsWithTransfers().length > 0;

/**
 * Resolves when all uploads are done or make no more progress, and `otherWork` is done, or when the user skips the wait.
 */
export async function waitForUploads(
  header: 'Signing Out' | 'Closing App',
  signal?: AbortSignal,
  finish = (world: HostedWorld) => world.finishBeforeExit(),
  otherWork?: Promise<unknown>,
): Promise<void> {
  const pending = worldsWithTransfers();
  if (pending.length === 0 && !otherWork) return;
  const message = 'Waiting for servers to stop and uploads to finish...';
  sendWait({ header, message });
  let silence: NodeJS.Timeout | undefined;
  let stopListening = () => {};
  const skipped = new Promise<void>((resolve) => {
    skip = resolve;
    signal?.addEventListener('abort', () => resolve(), { once: true });
  });
  const silent = new Promise<void>((resolve) => {
    const listen = () => {
      clearTimeout(silence);
      silence = setTimeout(resolve, SILENCE_MS);
    };
    stopListening = onTransferProgress(listen);
    listen();
  });
  const uploads = Promise.race([Promise.all(pending.map(finish)), silent]);
  await Promise.race([Promise.all([uploads, otherWork]), skipped]);
  clearTimeout(silence);
  stopListening();
  sendWait({ done: true });
}
