/*
 * Checks where an announcement's address leads. Both ways out, the dispatched event and the page
 * opened through the host, are recorded in one list, so an unexpected second action would fail the
 * comparison too. An expected undefined stands for no action at all.
 */
import { beforeAll, expect, it, vi } from 'vitest';
import { textsReady } from '../../../locales/i18n';
import { followAction } from './follow-action';

beforeAll(() => textsReady);

it.each([
  ['dialog:settings', 'OPEN_DIALOG settings'],
  ['dialog:my-account:servers', 'OPEN_DIALOG my-account:servers'],
  ['dialog:user-dashboard', 'OPEN_DIALOG user-dashboard'],
  ['dialog:client-launch', undefined], // this dialog needs a game to start
  ['dialog:', undefined],
  ['https://example.com/dialog:help', 'https://example.com/dialog:help'],
])('an announcement with %s leads to %s', (url, expected) => {
  const led: string[] = [];
  vi.stubGlobal('dispatchEvent', ({ type, detail }: CustomEvent) => led.push(`${type} ${detail}`));
  vi.stubGlobal('window', { hostBridge: { openExternal: async (to: string) => led.push(to) } });
  followAction(url);
  vi.unstubAllGlobals();
  expect(led).toEqual(expected ? [expected] : []);
});
