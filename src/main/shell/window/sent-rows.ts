import { type State, withoutKnownRows } from '#shared/rules/known-rows';
import type { ToPage } from '#shared/types/core/bridge-protocol';

/** Remembers which state rows a document of the page has received, so that only changes are sent. */
export class SentRows {
  readonly #states = new Map<string, State>();

  shorten(message: ToPage): ToPage {
    if (message.kind !== 'event' || !message.isState) return message;
    const state = message.args[0] as State;
    const last = this.#states.get(message.channel);
    this.#states.set(message.channel, state);
    return last ? { ...message, args: [withoutKnownRows(state, last)], isShortened: true } : message;
  }
}
