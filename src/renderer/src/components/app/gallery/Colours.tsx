/*
 * Shows each text colour on each background, followed by samples of the text sizes. Two nested
 * loops over `BACKGROUNDS` and `TEXTS` build the cards, and `CHOSEN` limits the texts on one of
 * them.
 */
import { cx } from '../../../lib/cx';
import { Section } from './Section';

/**
 * The classes are written out in full because Tailwind finds class names by scanning the source; a
 * name joined from 'bg-' and a key would get no style. Five entries fill the five columns of the
 * grid.
 */
const BACKGROUNDS = {
  background: 'bg-background',
  surface: 'bg-surface',
  card: 'bg-card',
  raised: 'bg-raised',
  'accent-soft': 'bg-accent-soft',
} as const;

/**
 * The keys serve as the visible sample text and are what `CHOSEN` is compared with, so renaming
 * one here means renaming it there.
 */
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

/**
 * The filter lets all eight texts through on four backgrounds and only three on 'accent-soft',
 * which makes 35 samples.
 */
export function Colours() {
  return (
    <Section
      title="Colours"
      note="Four background tones, one accent colour, and four colours that are used only for states."
    >
      <div className="grid grid-cols-5 gap-2">
        {Object.entries(BACKGROUNDS).map(([background, backgroundClass]) => (
          <div key={background} className={cx('flex flex-col rounded-lg border p-3', backgroundClass)}>
            <span className="mb-1 font-semibold">{background}</span>
            {Object.entries(TEXTS)
              .filter(([text]) => background !== 'accent-soft' || CHOSEN.includes(text))
              .map(([text, textClass]) => (
                <span key={text} className={cx('text-xs/5', textClass)}>
                  {text}
                </span>
              ))}
          </div>
        ))}
      </div>
      <div>
        <p className="text-3xl font-semibold">28 px: the title of an empty screen</p>
        <p className="text-xl font-semibold">20 px: the title of a page</p>
        <p className="text-base font-semibold">15 px: a name</p>
        <p>
          13 px: most texts; digits have the same width: <span className="tabular-nums">1,111 of 8,888</span>
        </p>
        <p className="text-xs text-muted">12 px: secondary texts</p>
        <p className="font-mono text-xs text-muted">amber-fox.joinplay.example:19132</p>
      </div>
    </Section>
  );
}
