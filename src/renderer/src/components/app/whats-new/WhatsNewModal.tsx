/*
 * Renders the release notes from the manifest as a dialog whose open state belongs to the caller.
 * The texts follow the user's language, while version, date, contributors and animations are the
 * same for all languages. Empty parts are left out: no highlights, no changelog or no developers
 * means no section or line for them. The confetti canvas is part of the dialog's content, so a
 * burst begins when that content is mounted.
 */
import { CircleCheck, Sparkles } from 'lucide-react';
import { languageOf } from '#shared/texts/languages';
import { cx } from '../../../lib/cx';
import { useTranslation } from '../../../locales/useTranslation';
import { ProjectText } from '../../content/shared/ProjectText';
import { Badge } from '../../ui/Badge';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { throwConfetti } from './confetti';
import { releaseManifest } from './release-manifest';

interface Props {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

/** The release date in UTC, the same in every time zone. An invalid date is shown as written. */
function dayOf(date: string, language: string): string {
  // An ISO date is a moment, not a day: '2026-11-19T00:00:00Z' is still the evening of 18 November
  // in New York. Formatting in UTC gives 19 November everywhere.
  const day = new Date(date);
  // Has to come before the formatting, because toLocaleDateString with these options throws a
  // RangeError for an invalid date.
  if (Number.isNaN(day.getTime())) return date;
  return day.toLocaleDateString(language, { dateStyle: 'long', timeZone: 'UTC' });
}

/**
 * Read once when the module loads, which is enough because the manifest is a constant.
 */
const { metadata } = releaseManifest;
const { animations } = metadata;

/** The release notes of the current version. */
export function WhatsNewModal({ open, onOpenChange }: Props) {
  const { t, language } = useTranslation('common');
  // languageOf turns the active language into a key of the manifest's content.
  const content = releaseManifest.content[languageOf(language)];
  // Notes with an empty title get the general heading, so the dialog still has a name.
  const title = content.title || t('whatsNew.title');
  return (
    <Dialog
      open={open}
      onOpenChange={onOpenChange}
      width="medium"
      title={title}
      description={t('whatsNew.title')}
      header={
        <div className="flex flex-col gap-1">
          <p aria-hidden className="flex items-center gap-2 text-base font-semibold">
            {title}
            <Badge tone="accent" className={cx(animations.badgePop && 'animate-pop')}>
              v{metadata.version}
            </Badge>
          </p>
          <p className="text-xs text-muted">
            {metadata.releaseDate && dayOf(metadata.releaseDate, language)}
            {metadata.developers.length > 0 &&
              ` · ${t('whatsNew.contributors')} ${metadata.developers.join(', ')}`}
          </p>
        </div>
      }
      footer={
        <Button variant="main" onClick={() => onOpenChange(false)}>
          {t('whatsNew.gotIt')}
        </Button>
      }
    >
      {animations.confetti && (
        <canvas ref={burst} aria-hidden className="pointer-events-none fixed inset-0 size-full" />
      )}
      <div
        className={cx(
          'flex flex-col gap-4',
          animations.staggerCascade && '*:animate-rise *:last:[animation-delay:400ms]',
        )}
      >
        {content.highlights.length > 0 && (
          <section className="rounded-xl border border-line-strong p-4">
            <h3 className="mb-2 flex items-center gap-2 font-semibold">
              <Sparkles aria-hidden className="size-4 text-accent" />
              {t('whatsNew.highlights')}
            </h3>
            <ul className="flex flex-col gap-1.5">
              {content.highlights.map((highlight) => (
                <li key={highlight} className="flex gap-2">
                  <CircleCheck aria-hidden className="mt-0.5 size-4 shrink-0 text-online" />
                  {highlight}
                </li>
              ))}
            </ul>
          </section>
        )}
        {content.markdownChangelog && (
          <section>
            <h3 className="mb-2 text-xs font-medium text-muted">{t('whatsNew.changelog')}</h3>
            <ProjectText>{content.markdownChangelog}</ProjectText>
          </section>
        )}
      </div>
    </Dialog>
  );
}

/**
 * Defined at module level so that the ref stays the same function between renders; an inline
 * function would be called again on each render and restart the burst. It hands React the function
 * that ends the burst, as the cleanup for when the canvas goes away.
 */
const burst = (canvas: HTMLCanvasElement | null) => (canvas ? throwConfetti(canvas) : undefined);
