/*
 * Shows an icon in the tray of a Linux desktop through the session bus. `createTray` loads the
 * picture, then waits for the first registration, and `#register` runs again for each new
 * connection. The setters run one after another in a queue: each first updates the stored look or
 * menu, then tells the objects on the bus, if there are any. A change made without a connection is
 * therefore part of the next registration.
 */
import { messageOf } from '#node/errors';
import { SerialQueue } from '#node/serial-queue';
import type { MenuEntry, Tray, TrayOptions } from '../../types';
import { type BusConnection, keepOnBus, sessionBus, whenAborted } from './bus';
import { TrayMenu } from './menu';
import { trayPixmaps } from './pictures';
import { offerTray, type TrayLook, type TrayObjects } from './tray-objects';

/** The program that panels ask for the registered icons. */
const WATCHER = {
  name: 'org.kde.StatusNotifierWatcher',
  path: '/StatusNotifierWatcher',
  interface: 'org.kde.StatusNotifierWatcher',
} as const;

/**
 * Grows with each registration, so a process never asks for the same bus name twice: process 4242
 * takes a name ending in `-4242-1`, then `-4242-2`.
 */
let count = 0;

class LinuxTray implements Tray {
  readonly #end = new AbortController();
  readonly #menu = new TrayMenu();
  /** One change at a time, because pictures take a moment to load and the last change must win. */
  readonly #changes = new SerialQueue();
  /**
   * Undefined while no connection is in use. The setters then only store their change.
   */
  #objects: TrayObjects | undefined;

  constructor(private readonly look: TrayLook) {}

  get destroyed(): boolean {
    return this.#end.signal.aborted;
  }

  /** Shows the icon, and shows it again after the bus was lost. Throws when the desktop has no tray. */
  show(): Promise<void> {
    return keepOnBus(sessionBus, (bus) => this.#register(bus), this.#end.signal);
  }

  async #register(bus: BusConnection): Promise<void> {
    this.#objects = offerTray(bus, this.look, this.#menu);
    whenAborted(bus.ended, () => {
      this.#objects = undefined;
    });
    const name = `org.kde.StatusNotifierItem-${process.pid}-${++count}`;
    await bus.takeName(name);
    const register = () =>
      bus.call({ ...WATCHER, member: 'RegisterStatusNotifierItem', signature: 's', body: [name] });

    // Keeps the watcher callback from registering the icon before the first registration below has
    // succeeded.
    let shown = false;
    await bus.watchOwner(WATCHER.name, (owner) => {
      // A restarted panel has forgotten its icons.
      if (owner && shown) {
        register().catch((error) =>
          console.warn('[Desktop] Could not show the tray icon again:', messageOf(error)),
        );
      }
    });
    // A failed query counts as a desktop without a tray.
    const hasPanel = await bus.getProperty(WATCHER, 'IsStatusNotifierHostRegistered').catch(() => false);
    if (!hasPanel) throw new Error('This desktop does not show tray icons');
    await register();
    shown = true;
  }

  setImage(pngPath: string): void {
    this.#change('image', async () => {
      // Assigned only after loading, so a picture that cannot be read leaves the current one in
      // place.
      this.look.pixmaps = await trayPixmaps(pngPath);
      this.#objects?.iconChanged();
    });
  }

  setTooltip(text: string): void {
    this.#change('tooltip', () => {
      this.look.tooltip = text;
      this.#objects?.tooltipChanged();
    });
  }

  setMenu(entries: readonly MenuEntry[]): void {
    this.#change('menu', async () => {
      if (await this.#menu.set(entries)) this.#objects?.menuChanged();
    });
  }

  async destroy(): Promise<void> {
    this.#end.abort();
  }

  #change(what: string, change: () => unknown): void {
    if (this.destroyed) return;
    this.#changes.run(change).catch((error) => {
      // A change that was already queued can still fail after `destroy`, when nobody needs the
      // warning.
      if (!this.destroyed)
        console.warn(`[Desktop] The tray's ${what} could not be changed:`, messageOf(error));
    });
  }
}

export async function createTray(options: TrayOptions, signal: AbortSignal): Promise<Tray> {
  const { id, title, imagePath, click } = options;
  const tray = new LinuxTray({ id, title, click, tooltip: '', pixmaps: await trayPixmaps(imagePath) });
  // Connected before `show`, so that an abort during the registration ends the tray too.
  whenAborted(signal, () => void tray.destroy());
  await tray.show();
  return tray;
}
