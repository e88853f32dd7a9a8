import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { decodePng, encodePng } from '#node/png';
import type { Tray } from '../../types';
import { createLinuxDesktop } from '../linux';
import { TestBus } from './stand-ins';
import { Panel } from './test-panel';

let folder: string;
let bus: TestBus;
let desktop: ReturnType<typeof createLinuxDesktop>;

/** Creates a square picture of one colour. Its left half is transparent. */
async function picture(name: string, colour: readonly number[]): Promise<string> {
  // In each row of 64 pixels, those from column 32 on get the colour and full opacity. The others
  // keep the zeros of the new array, which makes them transparent.
  const size = 64;
  const rgba = new Uint8Array(size * size * 4);
  for (let at = 0; at < rgba.length; at += 4) {
    if ((at / 4) % size >= size / 2) rgba.set([...colour, 255], at);
  }
  const path = join(folder, name);
  await writeFile(path, encodePng({ width: size, height: size, rgba }));
  return path;
}

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'tray-test-'));
});
afterAll(() => rm(folder, { recursive: true, force: true }));
beforeEach(async () => {
  bus = await TestBus.start();
  // This must happen before the desktop connects, or it would use the bus of the developer's
  // session.
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', bus.address);
  desktop = createLinuxDesktop();
});
afterEach(async () => {
  // The desktop is closed while its bus still runs, so the end of the daemon doesn't look like a
  // crash to it.
  await desktop.close();
  await bus.end();
  vi.unstubAllEnvs();
});

const createTray = async (click?: () => void): Promise<Tray> =>
  desktop.createTray({
    id: 'servers',
    title: 'Servers',
    imagePath: await picture('red.png', [255, 0, 0]),
    click,
  });

test('shows the icon and its menu in a panel, and receives its clicks', async () => {
  // The panel comes first, because creating a tray without one is rejected, as the last test
  // shows.
  const panel = await Panel.open(bus);
  const clicks: string[] = [];
  const warning = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const tray = await createTray(() => clicks.push('icon'));
  // The subscriptions need the name of the icon, so they can only follow its registration.
  await panel.listen();
  const icon = await panel.icon();
  expect(icon).toMatchObject({ Id: 'servers', Title: 'Servers', Menu: '/MenuBar', ItemIsMenu: false });
  const [[width, height, pixels]] = icon['IconPixmap'] as [[number, number, Buffer]];
  expect([width, height]).toEqual([22, 22]);
  // The first pixel is transparent. The last is opaque red, in the order alpha, red, green, blue:
  // 255, 255, 0, 0.
  expect([...pixels.subarray(0, 4), ...pixels.subarray(-4)]).toEqual([0, 0, 0, 0, 255, 255, 0, 0]);
  await panel.activate();

  tray.setTooltip('Two servers');
  // The pixels are given as blue, green, red, alpha. The menu icon swaps the first and third byte,
  // so 94, 197, 34 is expected as 34, 197, 94 below.
  const dot = { size: 1, pixels: Uint8Array.from([94, 197, 34, 255]) };
  const entries = [
    { kind: 'item', label: '2 Servers Online', enabled: false },
    { kind: 'separator' },
    { kind: 'item', label: 'my_world  (3/20)', icon: dot, click: () => clicks.push('world') },
    { kind: 'item', label: 'Quit', shortcut: 'Ctrl+Q', icon: join(folder, 'none.png') },
  ] as const;
  tray.setMenu(entries);
  await vi.waitFor(() => expect(panel.heard).toEqual(['NewToolTip', 'LayoutUpdated']));
  expect((await panel.icon())['ToolTip']).toEqual(['', [], 'Two servers', '']);
  const rows = await panel.menu();
  expect(rows).toMatchObject([
    { label: '2 Servers Online', enabled: false },
    { type: 'separator' },
    { label: 'my__world  (3/20)', enabled: true },
    { label: 'Quit', shortcut: [['Control', 'Q']] },
  ]);
  expect([...decodePng(rows[2]?.['icon-data'] as Buffer).rgba]).toEqual([34, 197, 94, 255]);

  expect(warning).toHaveBeenCalledOnce(); // about the missing icon
  warning.mockRestore();

  // An unchanged menu causes no signal; a new one does not affect the open menu.
  tray.setMenu(entries);
  tray.setMenu([{ kind: 'item', label: 'Quit', click: () => clicks.push('quit') }]);
  await vi.waitFor(() => expect(panel.heard).toEqual(['NewToolTip', 'LayoutUpdated', 'LayoutUpdated']));
  // This row comes from the menu read before the change, and its id must still run the old entry's
  // handler. The next click uses an id from the new menu.
  await panel.click(rows[2]?.['id']);
  await panel.click((await panel.menu())[0]?.['id']);
  await vi.waitFor(() => expect(clicks).toEqual(['icon', 'world', 'quit']));

  tray.setImage(await picture('blue.png', [0, 0, 255]));
  await vi.waitFor(() => expect(panel.heard.at(-1)).toBe('NewIcon'));
  const [[, , blue]] = (await panel.icon())['IconPixmap'] as [[number, number, Buffer]];
  // Opaque blue, again with alpha first.
  expect([...blue.subarray(-4)]).toEqual([255, 0, 0, 255]);

  await tray.destroy();
  expect(tray.destroyed).toBe(true);
  await expect(panel.menu()).rejects.toThrow();
});

test('restores the icon after a restart of the panel or the bus', async () => {
  const first = await Panel.open(bus);
  const tray = await createTray();
  tray.setMenu([{ kind: 'item', label: 'Quit' }]);
  // There is no waiting here: the icon must be registered by the time createTray resolves.
  expect(first.items).toHaveLength(1);
  // Closing the connection gives up the watcher name, which the second panel then takes. The icon
  // has to register again by itself, under the same name.
  first.connection.close();
  const second = await Panel.open(bus);
  await vi.waitFor(() => expect(second.items).toEqual(first.items));

  await bus.kill();
  // The change is made while nobody can receive it, and must show up once the icon is back.
  tray.setTooltip('While the bus is away');
  await bus.run();
  const third = await Panel.open(bus);
  // Reconnecting to the new daemon may take a while, hence the limit of ten seconds.
  await vi.waitFor(() => expect(third.items).toHaveLength(1), 10_000);
  expect(await third.menu()).toMatchObject([{ label: 'Quit' }]);
  expect((await third.icon())['ToolTip']).toEqual(['', [], 'While the bus is away', '']);
});

test('throws when the desktop has no tray', async () => {
  // Here the bus runs, but nobody owns the watcher name.
  await expect(createTray()).rejects.toThrow('does not show tray icons');
  // Now there is a watcher, but it reports that no host shows the icons.
  const panel = await Panel.open(bus, false);
  await expect(createTray()).rejects.toThrow('does not show tray icons');
  panel.connection.close();
  await bus.kill();
  await expect(createTray()).rejects.toThrow();
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', '');
  vi.stubEnv('XDG_RUNTIME_DIR', '');
  await expect(createTray()).rejects.toThrow('no D-Bus');
});
