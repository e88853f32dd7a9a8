import { useAnnouncements } from '../lib/announce';

/** Announcements for screen readers. As a live region, they are read out even while a dialog is open. */
export function StatusLine() {
  const said = useAnnouncements();
  return (
    <div aria-live="polite" className="sr-only">
      {said.map(({ id, text }) => (
        <p key={id}>{text}</p>
      ))}
    </div>
  );
}
