/*
 * Renders the failures it is given as one-line rows under a heading whose badge counts the whole
 * list. An empty list gets a short note and no badge. A row's message is cut to fit and stays
 * readable as a tooltip, and a correlation id, where there is one, is a button that copies it.
 */
import { TriangleAlert } from 'lucide-react';
import type { ErrorRingEntry } from '#shared/types/contract/app/diagnostics';
import { useTranslation } from '../../../locales/useTranslation';
import { Badge } from '../../ui/Badge';
import { useCopy } from '../../ui/useCopy';
import { Section } from './Section';

/**
 * The rows are the first ten entries as they arrive, with no sorting here, so the latest show only
 * if the caller passes the newest first. With 14 failures the badge receives 14 while ten rows
 * appear.
 */
const MAX_SHOWN = 10;

/** The latest failures, each with the id that the logs contain. */
export function RecentFailures({ failures }: { readonly failures: readonly ErrorRingEntry[] }) {
  const { t, language } = useTranslation('common');
  const { copy } = useCopy();
  // Time of day in the window's time zone, written for the interface language; the date is left
  // out.
  const timeOf = (timestamp: number) =>
    new Date(timestamp).toLocaleTimeString(language, {
      hour: '2-digit',
      minute: '2-digit',
      second: '2-digit',
    });
  return (
    <Section
      icon={TriangleAlert}
      isWarning
      title={t('diagnostics.failures')}
      end={
        failures.length > 0 && <Badge>{t('diagnostics.errorsRecorded', { count: failures.length })}</Badge>
      }
    >
      {failures.length === 0 && (
        <p className="px-1.5 py-1 text-xs text-muted">{t('diagnostics.noRecentFailures')}</p>
      )}
      <ul className="text-xs">
        {failures.slice(0, MAX_SHOWN).map(({ id, timestamp, category, code, message, correlationId }) => (
          <li key={id} className="flex h-7 items-center gap-2 px-1.5">
            <span className="shrink-0 font-mono text-muted">{timeOf(timestamp)}</span>
            <Badge>{category}</Badge>
            {code && <Badge>{code}</Badge>}
            <span title={message} className="min-w-0 flex-1 truncate">
              {message}
            </span>
            {correlationId && (
              <button
                type="button"
                title={t('diagnostics.clickToCopyCorrelationId')}
                onClick={() => copy(correlationId)}
                className="max-w-28 shrink-0 truncate rounded-sm font-mono text-muted hover:text-text"
              >
                CID: {correlationId}
              </button>
            )}
          </li>
        ))}
      </ul>
    </Section>
  );
}
