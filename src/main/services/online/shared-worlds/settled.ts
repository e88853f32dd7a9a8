import type { SignOutWait } from '#shared/types/contract/online/account';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { sendToRenderer } from '../../app/broadcast';
import { getServerListSnapshot } from '../../servers/list';
import { isServerActive, stopExistingServer } from '../../servers/running';
import { onTransferProgress } from '../world-transfer';
import type { HostedWorld } from './hosted-world';
import { hostedWorlds, isShared } from './shared-servers';

/** An upload that moves is waited for, however long it takes. */
const SILENCE_MS = 10_000;

let skip = () => {};
/** The user does not want to wait. What was not sent is sent later. */
export const skipWait = (): void => skip();

let wait: SignOutWait = { done: true };

function tell(now: SignOutWait): void {
  wait = now;
  sendToRenderer(IPC_CHANNELS.AUTH_SIGN_OUT_WAIT, now);
}

/** Tells a page that has come up in the middle of a wait, so that the user can end it there. */
export function sendWait(): void {
  if (!wait.done) tell(wait);
}

/** Shared worlds can only be sent while somebody is signed in. Other servers run on. */
export async function stopSharedServers(): Promise<void> {
  const active = getServerListSnapshot().filter((server) => isShared(server) && isServerActive(server.id));
  await Promise.all(active.map(({ id }) => stopExistingServer(id, { waitForFullState: true })));
}

const movingWorlds = () => hostedWorlds().filter(({ turn, isBusy }) => turn === 'leaving' || isBusy);

/** Whether anything is on its way to the cloud or from it. */
export const areWorldsMoving = (): boolean => movingWorlds().length > 0;

/** Resolves when everything played has arrived in the cloud, nothing moves any more, or the user does not want to wait. */
export async function worldsSettled(
  header: 'Signing Out' | 'Closing App',
  signal?: AbortSignal,
  leave = (world: HostedWorld) => world.leaveForGood(),
): Promise<void> {
  const leaving = movingWorlds();
  if (leaving.length === 0) return;
  const message = 'Waiting for servers to stop and uploads to finish...';
  tell({ header, message });
  let silence: NodeJS.Timeout | undefined;
  let unfollow = () => {};
  const enough = new Promise<void>((resolve) => {
    skip = resolve;
    signal?.addEventListener('abort', () => resolve(), { once: true });
    const listen = () => {
      clearTimeout(silence);
      silence = setTimeout(resolve, SILENCE_MS);
    };
    unfollow = onTransferProgress(listen);
    listen();
  });
  await Promise.race([Promise.all(leaving.map(leave)), enough]);
  clearTimeout(silence);
  unfollow();
  tell({ done: true });
}
