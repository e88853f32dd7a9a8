import { useAnnouncements } from '../lib/announce';

/** The one place for what only a screen reader has to say. As a live region, it is heard from behind a dialog too. */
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
