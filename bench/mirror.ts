/*
 * Measures how long a changed row takes from the host's mirror of the backend to the page and
 * back. The mirror is filled with a user, friends and servers, and then single updates alternate
 * with empty messages as the yardstick. Both go through the same timer, which counts the answers
 * that the page writes to the log of the test window. The window must be loaded and registered for
 * broadcasts before the mirror is filled.
 */
import { randomBytes } from 'node:crypto';
import type { ToPage } from '#shared/types/core/bridge-protocol';
import { setBroadcastRendererWindow } from '../src/main/services/app/broadcast';
import { mergeFetchedDataIntoCache, updateTableCache } from '../src/main/services/online/mirror';
import { setUser } from '../src/main/services/online/mirror/state';
import { openTestWindow, until } from '../src/main/shell/window/testing/setup';
import { type Figure, median } from './figure';

const FRIENDS = 500;
const SERVERS = 200;
const CHANGES = 25;
/** The size of a portrait of 256 pixels. */
const PICTURE_BYTES = 15_000;

/** A page that answers each event of the host at once. */
const PAGE = {
  'index.html': '<!doctype html><script src="page.js"></script>',
  'page.js': "bridge.heard.push = () => bridge.say('heard');",
};

/**
 * The rows refer to each other: every friendship names the user "me" as its receiver, and the
 * owner of each server is one of the friends.
 */
function fillMirror(): void {
  setUser({
    id: 'me',
    username: 'Mara',
    email: null,
    profile_icon: null,
    equipped_variants: null,
    mojang_uuid: null,
    mojang_xuid: null,
    pinned_servers: null,
  });
  const friends = Array.from({ length: FRIENDS }, (_, index) => `friend-${index}`);
  // Base64 turns 15,000 bytes into 20,000 characters, so 500 pictures make a first message of
  // about ten million characters. Random bytes give each friend a different picture.
  mergeFetchedDataIntoCache(
    'users',
    friends.map((id) => ({
      id,
      username: id,
      profile_icon: `data:image/png;base64,${randomBytes(PICTURE_BYTES).toString('base64')}`,
    })),
  );
  mergeFetchedDataIntoCache(
    'friends',
    friends.map((id) => ({ id, requester_user: id, receiver_user: 'me' })),
  );
  const mods = Array.from({ length: 30 }, (_, index) => ({ type: 'mod', id: `mod-${index}`, name: 'A mod' }));
  mergeFetchedDataIntoCache(
    'servers',
    Array.from({ length: SERVERS }, (_, index) => ({
      id: `server-${index}`,
      server_name: `Server ${index}`,
      owner: friends[index],
      required_mods: mods,
    })),
  );
}

export async function benchMirror(): Promise<readonly Figure[]> {
  const setup = await openTestWindow(PAGE);
  const heard = () => setup.log.filter((entry) => entry === 'heard').length;
  /** The time from a call until the page's answer has arrived. */
  const wayOf = async (act: () => void): Promise<number> => {
    // Counted before the call, so that answers to earlier messages do not end this wait.
    const before = heard();
    const begun = performance.now();
    act();
    await until(() => heard() > before, 120_000); // the first message contains all pictures
    return performance.now() - begun;
  };
  const nothing: ToPage = { kind: 'event', channel: 'MAIN_REQUEST_SHOW', args: [] };
  try {
    await until(() => setup.log.includes('(loaded)'));
    setBroadcastRendererWindow(setup.window);
    await wayOf(fillMirror);
    const [times, yardsticks]: [number[], number[]] = [[], []];
    for (let index = 0; index < CHANGES; index++) {
      // Measured right beside each change, so that a busy moment of the machine affects both
      // medians.
      yardsticks.push(await wayOf(() => setup.window.post(nothing)));
      // The row holds only the id and the new status, not the picture. Each round changes another
      // friend, from friend-0 to friend-24.
      const row = { id: `friend-${index}`, status: 'online' };
      times.push(await wayOf(() => updateTableCache('users', 'UPDATE', { new: row })));
    }
    return [
      {
        name: `A change at the backend reaches the window, with ${FRIENDS} friends and ${SERVERS} servers`,
        value: median(times),
        unit: 'ms',
        yardstick: 'an empty message there and back',
        yardstickValue: median(yardsticks),
        limit: 100,
      },
    ];
  } finally {
    // Unregisters the window before it closes, also after a failure.
    setBroadcastRendererWindow(undefined);
    await setup.end();
  }
}
