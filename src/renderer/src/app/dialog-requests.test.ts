/*
 * Checks the functions that turn an event's detail or an address fragment into a dialog request.
 * They need neither a window nor a store, so tables of inputs and results suffice.
 */
import { describe, expect, it } from 'vitest';
import { dialogAtAddress, dialogRequestIn, latestLogRequestIn } from './dialog-requests';

describe('a request for a dialog', () => {
  // The tab is the second part between colons, so `my-account:servers:more` still gives `servers`.
  // An unknown tab opens the dialog without one, and `toEqual` treats the undefined `tab` as
  // absent.
  it.each([
    ['help', { dialog: 'help' }],
    ['user-dashboard', { dialog: 'my-account' }],
    ['my-account:servers', { dialog: 'my-account', inputs: { tab: 'servers' } }],
    ['my-account:servers:more', { dialog: 'my-account', inputs: { tab: 'servers' } }],
    ['my-account:', { dialog: 'my-account', inputs: {} }],
    ['my-account:nowhere', { dialog: 'my-account', inputs: {} }],
    [{ dialog: 'diagnostics' }, { dialog: 'diagnostics' }],
    [
      { dialog: 'upload-app-logs', serverId: 's1', extraLogs: { wizard: 'It failed' } },
      { dialog: 'upload-app-logs', inputs: { serverId: 's1', extraLogs: { wizard: 'It failed' } } },
    ],
    ['upload-app-logs', { dialog: 'upload-app-logs' }],
  ])('%j opens the dialog', (detail, expected) => {
    expect(dialogRequestIn(detail)).toEqual(expected);
  });

  // `toString` would slip through if names were looked up on a plain object. `link-server` and
  // `share-latest-log` are real dialogs, but they have events of their own.
  it.each([
    ...['Help', 'register', '', 'toString', 'help:', 'link-server', 'share-latest-log'],
    ...[undefined, null, 7, ['help'], {}, { dialog: 7 }, { dialog: { dialog: 'help' } }],
  ])('%j opens nothing', (detail) => {
    expect(dialogRequestIn(detail)).toBeUndefined();
  });
});

it('offers the latest log only for a named server', () => {
  expect(latestLogRequestIn({ serverId: 's1', shareOptions: { serverName: 'Cove' } })).toEqual({
    dialog: 'share-latest-log',
    inputs: { serverId: 's1', shareOptions: { serverName: 'Cove' } },
  });
  for (const detail of [undefined, 's1', {}, { serverId: '' }, { serverId: 7 }])
    expect(latestLogRequestIn(detail)).toBeUndefined();
});

// Fragments match exactly, including case. `upload-app-logs` and `client-launch` can be requested
// by an event but not by an address.
it.each([
  ['#login', 'login'],
  ['#my-account', 'my-account'],
  ['#Login', undefined],
  ['#register', undefined],
  ['#upload-app-logs', undefined],
  ['#client-launch', undefined],
  ['', undefined],
])('the address "%s" names %s', (hash, expected) => {
  expect(dialogAtAddress(hash)).toBe(expected);
});
