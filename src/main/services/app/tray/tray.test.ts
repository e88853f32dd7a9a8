/*
 * Runs the tray service against a fake desktop that records each menu it is given, and fake
 * windows that write what happens to them into one shared list. The first test walks a single tray
 * through its life under fake timers, so its steps build on each other and the menu count carries
 * over. The second lets the creation of the tray fail.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import type { ToPage } from '#shared/types/core/bridge-protocol';
import type { Desktop, MenuEntry, ShellWindow, Tray, TrayOptions } from '../../../shell';
import type { TrayServer } from '.';

/** A desktop that supports only the tray. */
function desktopWithTray() {
  const shown = { options: undefined as TrayOptions | undefined, menus: [] as (readonly MenuEntry[])[] };
  const tray = {
    destroyed: false as boolean,
    setImage: vi.fn(),
    setTooltip: vi.fn(),
    setMenu: (entries: readonly MenuEntry[]) => void shown.menus.push(entries),
    destroy: async () => {},
  } satisfies Tray;
  const createTray = async (options: TrayOptions): Promise<Tray> => {
    shown.options = options;
    return tray;
  };
  return { desktop: { createTray } as unknown as Desktop, tray, shown };
}

function windowNamed(name: string, happened: string[]): ShellWindow {
  return {
    destroyed: false,
    show: async () => void happened.push(`${name} shown`),
    post: (message: ToPage) => void happened.push(`${name} hears ${JSON.stringify(message)}`),
  } as unknown as ShellWindow;
}

/**
 * Clicks every item whose label begins with the text, so a label may go on after the server's
 * name.
 */
const click = (menu: readonly MenuEntry[] | undefined, label: string) =>
  menu?.forEach((entry) => {
    if (entry.kind === 'item' && entry.label.startsWith(label)) entry.click?.();
  });

/**
 * Both imports follow the same module reset, so the service and the test share one instance of the
 * channels. The message sent further down depends on that.
 */
const fresh = async () => ({
  service: await import('.'),
  channels: await import('../../../channels'),
});

beforeEach(() => {
  vi.resetModules();
});

it('updates the menu and uses the current window', async () => {
  vi.useFakeTimers();
  try {
    const { service, channels } = await fresh();
    const { desktop, tray, shown } = desktopWithTray();
    const happened: string[] = [];
    let window: ShellWindow | undefined = windowNamed('first', happened);
    let servers = (): readonly TrayServer[] => [{ id: 's1', name: 'Realm', liveStatus: 'online' }];
    const parts = { desktop, runWhenPageListens: (tell: () => void) => tell(), quit: () => {} };
    await service.createTray({ ...parts, mainWindow: () => window, servers: () => servers() });

    expect(service.hasTray()).toBe(true);
    expect(tray.setTooltip).toHaveBeenCalledWith('VezorIvarive - Minecraft Server Manager');
    expect(shown.menus).toHaveLength(1);

    // The menu was built while the first window was current. Clicking it now proves that the
    // window is looked up at the click, not kept from creation.
    window = windowNamed('second', happened);
    click(shown.menus[0], 'Realm');
    await vi.waitFor(() => expect(happened).toHaveLength(2));
    expect(happened).toEqual([
      'second shown',
      'second hears {"kind":"event","channel":"NAVIGATE_TO_SERVER","args":[{"serverId":"s1"}]}',
    ]);

    // Creation gave the first menu. This request and the 30 seconds after it together bring two
    // more, which makes three.
    await channels.receiveFromPage(window, { kind: 'message', channel: 'TRAY_UPDATE_REQUESTED', args: [] });
    await vi.advanceTimersByTimeAsync(30_000);
    expect(shown.menus).toHaveLength(3);

    vi.spyOn(console, 'error').mockImplementation(() => {});
    servers = () => {
      throw new Error('no list');
    };
    service.safeUpdateTrayMenu();
    expect(shown.menus).toHaveLength(3);

    // The list works again, so only the destroyed tray can explain why no further menu appears. No
    // timer may remain either.
    servers = () => [];
    tray.destroyed = true;
    service.safeUpdateTrayMenu();
    await vi.advanceTimersByTimeAsync(60_000);
    expect(shown.menus).toHaveLength(3);
    expect(service.hasTray()).toBe(false);
    expect(vi.getTimerCount()).toBe(0);
  } finally {
    vi.useRealTimers();
  }
});

it('works on a desktop without a tray', async () => {
  const { service } = await fresh();
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const createTray = async () => {
    throw new Error('no panel');
  };
  const desktop = { createTray } as unknown as Desktop;
  const parts = { desktop, runWhenPageListens: () => {}, quit: () => {} };
  // This must resolve although the desktop rejects: a missing tray leads to a warning, not to a
  // failed start.
  await service.createTray({ ...parts, mainWindow: () => undefined, servers: () => [] });
  expect(service.hasTray()).toBe(false);
  service.safeUpdateTrayMenu();
  expect(warned).toHaveBeenCalledWith(expect.any(String), 'no panel');
});
