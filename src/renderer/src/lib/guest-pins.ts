import { readLocal, writeLocal } from './local-store';

/* Servers of other users that were pinned without an account. The host takes them over when the user signs in. */

/** The key in the local storage, and the name of the cookie that older versions wrote. */
const GUEST_PIN_COOKIE = 'guest_pinned_servers';
const CHANGED = 'guestPinnedChanged';

function parsePinnedJson(text: string | null | undefined): readonly string[] {
  try {
    const read: unknown = JSON.parse(text || '[]');
    return Array.isArray(read) ? read.filter((id) => typeof id === 'string') : [];
  } catch {
    return [];
  }
}

function readCookie(name: string): string | undefined {
  try {
    const entry = document.cookie.split('; ').find((cookie) => cookie.startsWith(`${name}=`));
    return entry && decodeURIComponent(entry.slice(name.length + 1));
  } catch {
    return undefined;
  }
}

function write(ids: readonly string[]): void {
  writeLocal(GUEST_PIN_COOKIE, JSON.stringify(ids));
  // biome-ignore lint/suspicious/noDocumentCookie: the Cookie Store API is asynchronous
  document.cookie = `${GUEST_PIN_COOKIE}=; expires=Thu, 01 Jan 1970 00:00:00 GMT; path=/; samesite=lax`;
}

/** In the order in which the user pinned them. */
export function getGuestPinned(): readonly string[] {
  const stored = readLocal(GUEST_PIN_COOKIE);
  if (stored !== null) return parsePinnedJson(stored);
  const ids = parsePinnedJson(readCookie(GUEST_PIN_COOKIE));
  if (ids.length) write(ids);
  return ids;
}

function setGuestPinned(ids: readonly string[]): void {
  write(ids);
  dispatchEvent(new CustomEvent(CHANGED, { detail: { ids } }));
}

/** Pins or unpins the server, and returns the pinned ids. */
export function toggleGuestPinned(id: string): readonly string[] {
  const pinned = [...new Set(getGuestPinned())];
  const next = pinned.includes(id) ? pinned.filter((other) => other !== id) : [...pinned, id];
  setGuestPinned(next);
  return next;
}

/** The returned function ends the subscription. */
export function onGuestPinnedChange(take: (ids: readonly string[]) => void): () => void {
  const listener = (event: Event) => {
    if (event instanceof CustomEvent) take(event.detail.ids);
  };
  addEventListener(CHANGED, listener);
  return () => removeEventListener(CHANGED, listener);
}
