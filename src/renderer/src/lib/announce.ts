import { create } from 'zustand';

/** Long enough for a screen reader to take it up. */
const STAYS_MS = 5000;

interface Announcement {
  readonly id: number;
  readonly text: string;
}

let count = 0;

/** What the window's status line says at the moment, the newest last. */
export const useAnnouncements = create<readonly Announcement[]>()(() => []);

/** Says something briefly to those who cannot see it happen. */
export function announce(text: string): void {
  count += 1;
  const id = count;
  useAnnouncements.setState((said) => [...said, { id, text }], true);
  setTimeout(() => useAnnouncements.setState((said) => said.filter((one) => one.id !== id), true), STAYS_MS);
}
