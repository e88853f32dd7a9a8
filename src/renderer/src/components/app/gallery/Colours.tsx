import { cx } from '../../../lib/cx';
import { Section } from './Section';

const GROUNDS = {
  background: 'bg-background',
  surface: 'bg-surface',
  card: 'bg-card',
  raised: 'bg-raised',
  'accent-soft': 'bg-accent-soft',
} as const;

const TEXTS = {
  text: 'text-text',
  muted: 'text-muted',
  faint: 'text-faint',
  accent: 'text-accent',
  online: 'text-online',
  starting: 'text-starting',
  stopping: 'text-stopping',
  danger: 'text-danger',
} as const;

/** The text colours used on the background of the current navigation entry. */
const CHOSEN: readonly string[] = ['text', 'muted', 'accent'];

export function Colours() {
  return (
    <Section
      title="Colours"
      note="Four steps of tone, one accent, and four colours that speak only of state."
    >
      <div className="grid grid-cols-5 gap-2">
        {Object.entries(GROUNDS).map(([ground, groundClass]) => (
          <div key={ground} className={cx('flex flex-col rounded-lg border p-3', groundClass)}>
            <span className="mb-1 font-semibold">{ground}</span>
            {Object.entries(TEXTS)
              .filter(([text]) => ground !== 'accent-soft' || CHOSEN.includes(text))
              .map(([text, textClass]) => (
                <span key={text} className={cx('text-xs/5', textClass)}>
                  {text}
                </span>
              ))}
          </div>
        ))}
      </div>
      <div>
        <p className="text-3xl font-semibold">28 An empty screen</p>
        <p className="text-xl font-semibold">20 The title of a page</p>
        <p className="text-base font-semibold">15 A name</p>
        <p>
          13 Nearly everything; figures that change keep their width:{' '}
          <span className="tabular-nums">1,111 of 8,888</span>
        </p>
        <p className="text-xs text-muted">12 What is secondary</p>
        <p className="font-mono text-xs text-muted">amber-fox.joinplay.example:19132</p>
      </div>
    </Section>
  );
}
