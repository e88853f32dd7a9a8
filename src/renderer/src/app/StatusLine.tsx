import { useAnnouncements } from '../lib/announce';

/** Announcements for screen readers. As a live region, they are read out even while a dialog is open. */
export function StatusLine() {
  const announcements = useAnnouncements();
  return (
    <div aria-live="polite" className="sr-only">
      {announcements.map(({ id, text }) => (
        <p key={id}>{text}</p>
      ))}
    </div>
  );
}
