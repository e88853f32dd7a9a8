import { SerialQueue } from '#node/serial-queue';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { listen } from '../../../channels';
import { sendToRenderer } from '../../app/broadcast';
import { backendClient, withSupabaseRetry } from '../backend';
import { updateTableCache } from '../mirror';
import { currentAccount } from './signed-in';

type Pins = readonly string[];

/** One change at a time, because each starts from the stored result of the previous one. */
const changes = new SerialQueue();

const isSame = (a: Pins, b: Pins): boolean =>
  a.length === b.length && a.every((id, index) => id === b[index]);

/** Stores the result of `change` as the user's pinned servers. */
export const changePinnedServers = (userId: string, change: (pins: Pins) => Pins): Promise<void> =>
  changes.run(async () => {
    const client = await backendClient();
    if (!client) return;
    const { data } = await withSupabaseRetry(() =>
      client.from('users_private').select('pinned_servers').eq('id', userId).single(),
    );
    const stored: Pins = Array.isArray(data?.pinned_servers) ? data.pinned_servers : [];
    const pinned_servers = change(stored);
    if (!isSame(stored, pinned_servers)) {
      await withSupabaseRetry(() => client.from('users_private').update({ pinned_servers }).eq('id', userId));
    }
    // Also without a change: another computer may have changed the stored pins.
    updateTableCache('users_private', 'UPDATE', { new: { id: userId, pinned_servers } });
  });

const GUEST_ANSWER_MS = 3000;

/** The servers that were pinned in the window while no user was signed in. */
function requestGuestPins(): Promise<Pins> {
  return new Promise((resolve) => {
    const answer = (pins: unknown) => {
      clearTimeout(limit);
      stop();
      resolve(Array.isArray(pins) ? pins.filter((id) => typeof id === 'string') : []);
    };
    const limit = setTimeout(answer, GUEST_ANSWER_MS, []);
    const stop = listen(IPC_CHANNELS.REPLY_GUEST_PINNED, (_event, pins) => answer(pins));
    sendToRenderer(IPC_CHANNELS.REQUEST_GUEST_PINNED, {});
  });
}

/** Adds servers that were pinned before the sign-in to the user's pinned servers. */
export async function mergeGuestPins(): Promise<void> {
  const account = currentAccount();
  const guest = await requestGuestPins();
  if (!account || guest.length === 0) return;
  await account.data;
  await changePinnedServers(account.user.id, (pins) => [...new Set([...pins, ...guest])]);
}
