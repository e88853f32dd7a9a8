import { create } from 'zustand';

/** Long enough for a screen reader to notice the text. */
const VISIBLE_MS = 5000;

interface Announcement {
  readonly id: number;
  readonly text: string;
}

let count = 0;

/** The current announcements of the status line, the newest last. */
export const useAnnouncements = create<readonly Announcement[]>()(() => []);

/** Announces a short text to screen readers. */
export function announce(text: string): void {
  count += 1;
  const id = count;
  useAnnouncements.setState((current) => [...current, { id, text }], true);
  setTimeout(
    () => useAnnouncements.setState((current) => current.filter((other) => other.id !== id), true),
    VISIBLE_MS,
  );
}
