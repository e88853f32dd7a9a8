/*
 * Checks the tray menu as plain data, without a real tray. The entries are reduced to one line
 * each, so that order, labels and disabled entries can be compared together, and clicks are made
 * by calling the entries' own functions. The status dots are checked pixel by pixel, because the
 * menu and the dots must agree on what an unknown status looks like.
 */
import { expect, it, vi } from 'vitest';
import type { MenuEntry, PixelImage } from '../../../shell';
import { type TrayServer, trayMenu } from './menu';
import { createStatusIcon } from './status-icon';

const actions = { openWindow: vi.fn(), openServer: vi.fn(), quit: vi.fn() };

const menuOf = (servers: readonly TrayServer[], platform: NodeJS.Platform = 'linux') =>
  trayMenu(servers, actions, { iconPath: '/icon.png', platform });

/** Each entry in one line. Disabled entries are in brackets. */
const linesOf = (entries: readonly MenuEntry[]): readonly string[] =>
  entries.map((entry) => {
    if (entry.kind === 'separator') return '---';
    return entry.enabled === false ? `[${entry.label}]` : entry.label;
  });

/**
 * An online server without player numbers, so its line ends in "(0/20)" unless the facts say
 * otherwise.
 */
const server = (facts: Partial<TrayServer>): TrayServer => ({
  id: 'a',
  name: 'Realm',
  liveStatus: 'online',
  ...facts,
});

it('lists the servers that are not offline between the dashboard and Quit', () => {
  expect(linesOf(menuOf([]))).toEqual(['Go to Dashboard', '---', '[No servers running]', '---', 'Quit']);
  expect(linesOf(menuOf([server({ onlinePlayers: 3 })]))).toEqual([
    'Go to Dashboard',
    '---',
    '[1 Server Online]',
    'Realm  (3/20)',
    '---',
    'Quit',
  ]);
  // A live status wins over the recorded one, so "Asleep" is left out. "Not seen yet" falls back
  // to its record and counts as online, "Waking" is listed but not counted, and "New" has no
  // status and counts as offline.
  const mixed = [
    server({ name: 'First' }),
    server({ name: 'Waking', liveStatus: 'starting' }),
    server({ name: 'Asleep', liveStatus: 'offline', recordedStatus: 'online' }),
    server({ name: 'Not seen yet', liveStatus: undefined, recordedStatus: 'online' }),
    server({ name: 'New', liveStatus: undefined }),
  ];
  // The slice drops the dashboard, the last entry and the separator next to each.
  expect(linesOf(menuOf(mixed)).slice(2, -2)).toEqual([
    '[2 Servers Online]',
    'First  (0/20)',
    'Waking  (0/20)',
    'Not seen yet  (0/20)',
  ]);
  // A server that is only starting gets neither a count nor the line saying that none is running.
  expect(linesOf(menuOf([server({ liveStatus: 'starting' })])).slice(2, -2)).toEqual(['Realm  (0/20)']);
});

// A frog takes two UTF-16 units, so 22 of them have a length of 44 but still fit. A property of 0
// is kept, whereas a recorded 0 gives 20. An unusable property also gives 20, and does not fall
// back to the record.
it.each<[facts: Partial<TrayServer>, label: string]>([
  [{ name: 'x'.repeat(22) }, `${'x'.repeat(22)}  (0/20)`],
  [{ name: 'x'.repeat(23) }, `${'x'.repeat(22)}...  (0/20)`],
  [{ name: '🐸'.repeat(22) }, `${'🐸'.repeat(22)}  (0/20)`],
  [{ maxPlayersProperty: '50', recordedMaxPlayers: 8 }, 'Realm  (0/50)'],
  [{ maxPlayersProperty: 0 }, 'Realm  (0/0)'],
  [{ maxPlayersProperty: 'many', recordedMaxPlayers: 8 }, 'Realm  (0/20)'],
  [{ maxPlayersProperty: true }, 'Realm  (0/20)'],
  [{ recordedMaxPlayers: '8' }, 'Realm  (0/8)'],
  [{ recordedMaxPlayers: 0 }, 'Realm  (0/20)'],
])('shows a server with its number of players: %o', (facts, label) => {
  expect(linesOf(menuOf([server(facts)]))).toContain(label);
});

it('runs the action of each entry', () => {
  const click = (label: string) =>
    menuOf([server({ id: 'one' }), server({ id: 'two', name: 'Second' })]).forEach((entry) => {
      if (entry.kind === 'item' && entry.label.startsWith(label)) entry.click?.();
    });
  click('Second');
  expect(actions.openServer.mock.calls).toEqual([['two']]);
  click('Go to');
  expect(actions.openWindow).toHaveBeenCalledOnce();
  click('Quit');
  expect(actions.quit).toHaveBeenCalledOnce();
  expect(menuOf([]).at(-1)).toMatchObject({ shortcut: 'Ctrl+Q' });
  expect(menuOf([], 'darwin').at(-1)).toMatchObject({ shortcut: 'Cmd+Q' });
});

/** The alpha values of the pixels, one row per line. */
const alphas = ({ size, pixels }: PixelImage) =>
  Array.from({ length: size }, (_, y) =>
    Array.from({ length: size }, (_, x) => pixels[(y * size + x) * 4 + 3]),
  );

// With size 6 the centre is at row 3, column 3, so the empty margin is wider at the top and left.
// The corners of the dot are partly transparent.
it('draws the status as a dot with soft edges', () => {
  const dot = createStatusIcon('online', 6);
  expect(alphas(dot)).toEqual([
    [0, 0, 0, 0, 0, 0],
    [0, 0, 0, 0, 0, 0],
    [0, 0, 149, 255, 149, 0],
    [0, 0, 255, 255, 255, 0],
    [0, 0, 149, 255, 149, 0],
    [0, 0, 0, 0, 0, 0],
  ]);
  expect([...dot.pixels.subarray(0, 4)]).toEqual([0, 0, 0, 0]);
  expect(createStatusIcon('online').size).toBe(16);
});

it.each([
  ['online', [94, 197, 34, 255]],
  ['offline', [0, 0, 255, 255]],
  ['starting', [11, 158, 245, 255]],
  ['stopping', [22, 115, 249, 255]],
  ['restarting', [128, 128, 128, 255]],
  [undefined, [128, 128, 128, 255]],
])('colours the dot of a server that is %s (blue, green, red, alpha)', (status, colour) => {
  // Four bytes per pixel: row 5, column 5 of a 10-pixel image starts at byte 220.
  const centre = (5 * 10 + 5) * 4;
  expect([...createStatusIcon(status, 10).pixels.subarray(centre, centre + 4)]).toEqual(colour);
});

it('colours the dot by the live status only', () => {
  const unseen = server({ liveStatus: undefined, recordedStatus: 'online' });
  // Index 3 follows the dashboard, a separator and the count. The recorded status puts the server
  // in the list, but its dot stays grey until a live status is known.
  expect(menuOf([unseen])[3]).toMatchObject({ icon: createStatusIcon(undefined, 10) });
});
