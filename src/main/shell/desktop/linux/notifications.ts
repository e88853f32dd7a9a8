/*
 * Shows notifications through the D-Bus notification server and runs a handler when the user
 * clicks one. Handlers wait in a map under the id that the server returned for the notification,
 * and are dropped when it reports the notification as closed. The signals are subscribed before
 * the notification is sent, and once for each new bus connection.
 */
import { pathToFileURL } from 'node:url';
import { application } from '../../../application';
import type { NotificationOptions } from '../../types';
import { type BusConnection, runLater, type SharedBus } from './bus';

const SERVER = {
  name: 'org.freedesktop.Notifications',
  path: '/org/freedesktop/Notifications',
  interface: 'org.freedesktop.Notifications',
} as const;

/**
 * The ampersand goes first. Otherwise "<" would become "&lt;" and then "&amp;lt;".
 */
const escapeMarkup = (markup: string) =>
  markup.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');

export class Notifications {
  readonly #clicks = new Map<unknown, () => void>();
  #listeningBus: BusConnection | undefined;

  constructor(private readonly bus: SharedBus) {}

  async show({ title, body, iconPath, click }: NotificationOptions): Promise<void> {
    const bus = await this.bus.get();
    if (click) await this.#listenForClicks(bus);
    // Only a server that reads markup gets an escaped body; another would show "&amp;" literally.
    const [abilities] = await bus.call({ ...SERVER, member: 'GetCapabilities' });
    const readsMarkup = Array.isArray(abilities) && abilities.includes('body-markup');
    const [id] = await bus.call({
      ...SERVER,
      member: 'Notify',
      signature: 'susssasa{sv}i',
      body: [
        application.name,
        0,
        iconPath ? pathToFileURL(iconPath).href : '',
        title,
        readsMarkup ? escapeMarkup(body) : body,
        click ? ['default', 'Open'] : [],
        {},
        -1,
      ],
    });
    if (click) this.#clicks.set(id, click);
    else this.#clicks.delete(id); // a restarted notification server uses the same ids again
  }

  async #listenForClicks(bus: BusConnection): Promise<void> {
    // After a reconnect the connection is another object, so it gets its own subscriptions.
    // Setting the field before the first await keeps overlapping calls from subscribing twice.
    if (this.#listeningBus === bus) return;
    this.#listeningBus = bus;
    await bus.onSignal({ ...SERVER, member: 'ActionInvoked' }, ([id]) => runLater(this.#clicks.get(id)));
    await bus.onSignal({ ...SERVER, member: 'NotificationClosed' }, ([id]) => this.#clicks.delete(id));
  }
}
