/*
 * Shows the problems found in a log as a collapsible banner with a badge for each severity that
 * occurs. The header counts the insights by severity, and the open list renders an Insight for
 * each one, with advice, links to the affected lines and sometimes an action button. Clicks on
 * these go to the parent through onJumpToLine and onAction. The only state kept here is whether
 * the user has opened or closed the banner.
 */
import { ArrowRight, ChevronDown, CircleAlert, FileText, Info, TriangleAlert, Wrench } from 'lucide-react';
import { memo, useId, useState } from 'react';
import { useMediaQuery } from '../../../../hooks/useMediaQuery';
import { cx } from '../../../../lib/cx';
import { useTranslation } from '../../../../locales/useTranslation';
import { Badge } from '../../../ui/Badge';
import { Button } from '../../../ui/Button';
import { ScrollArea } from '../../../ui/ScrollArea';
import { type AdvicePlace, adviceFor, type InsightAction, type InsightSeverity } from './insight-rules';
import type { LogInsight } from './log-insights';

/**
 * The order of the keys is the order of the badges in the header: errors, warnings, then notices.
 * The keys must equal the severity values, because the header compares them and Insight looks up
 * its icon by them.
 */
const SEVERITIES = {
  error: { icon: CircleAlert, tone: 'danger', colour: 'text-danger', count: 'logs.insights.error' },
  warning: { icon: TriangleAlert, tone: 'starting', colour: 'text-starting', count: 'logs.insights.warning' },
  info: { icon: Info, tone: 'accent', colour: 'text-accent', count: 'logs.insights.notice' },
} as const satisfies Readonly<Record<InsightSeverity, object>>;

/**
 * At most this many line links are shown for an insight; the rest are given as a number.
 */
const SHOWN_LINES = 3;

interface Actions {
  /** The places in this dashboard that advice can link to. */
  readonly places: readonly AdvicePlace[];
  /**
   * Takes the zero-based index, although the button shows it counted from one: index 41 is
   * labelled L42.
   */
  readonly onJumpToLine: (lineIndex: number) => void;
  readonly onAction: (action: InsightAction) => void;
}

interface Props extends Actions {
  /**
   * The first entry alone decides the colour of the frame, so the list has to start with the most
   * severe one.
   */
  readonly insights: readonly LogInsight[];
  /**
   * Read only when the banner mounts. If left out, the height of the window decides.
   */
  readonly defaultExpanded?: boolean;
}

/** The problems found in a log, with advice. */
export const LogInsightsBanner = memo(function LogInsightsBanner({
  insights,
  defaultExpanded,
  ...actions
}: Props) {
  const { t } = useTranslation('dashboard');
  // In a low window, the log needs the space.
  const isLow = useMediaQuery('(max-height: 700px)');
  // Stays undefined until the first click, unless defaultExpanded is given, so that "not chosen
  // yet" differs from "closed".
  const [isExpandedByUser, setIsExpandedByUser] = useState(defaultExpanded);
  // The user's choice wins, even when it is false. In a window 600px high, isLow is true and the
  // banner starts closed; after a click the state is true, and later changes of the height no
  // longer matter.
  const isExpanded = isExpandedByUser ?? !isLow;
  const list = useId();
  // This return must stay below the hooks, since React needs the same hooks to run on each render.
  if (!insights.length) return null;
  const [worst] = insights;
  return (
    <section
      className={cx(
        'm-2 flex max-h-2/5 shrink-0 flex-col rounded-lg border [@media(height<=700px)]:max-h-1/3',
        worst?.severity === 'error' ? 'border-danger/30 bg-danger/5' : 'border-starting/30 bg-starting/5',
      )}
    >
      <h3>
        <button
          type="button"
          aria-expanded={isExpanded}
          aria-controls={list}
          onClick={() => setIsExpandedByUser(!isExpanded)}
          className="flex h-9 w-full items-center gap-2 rounded-lg px-3 font-semibold"
        >
          <Wrench className="size-4 text-muted" aria-hidden />
          {t('logs.insights.bannerTitle')}
          {Object.entries(SEVERITIES).map(([severity, { tone, count }]) => {
            // Compared with zero below because React would print a bare 0 for a severity without
            // insights.
            const insightCount = insights.filter((insight) => insight.severity === severity).length;
            return (
              insightCount > 0 && (
                <Badge key={severity} tone={tone}>
                  {t(count, { count: insightCount })}
                </Badge>
              )
            );
          })}
          <ChevronDown
            className={cx('ml-auto size-4 text-muted transition-transform', isExpanded && 'rotate-180')}
            aria-hidden
          />
        </button>
      </h3>
      {isExpanded && (
        <ScrollArea className="min-h-0">
          <ul id={list}>
            {insights.map((insight) => (
              <Insight key={insight.id} insight={insight} {...actions} />
            ))}
          </ul>
        </ScrollArea>
      )}
    </section>
  );
});

interface InsightProps extends Actions {
  readonly insight: LogInsight;
}

/**
 * Renders one insight. Its id selects the title and description texts, so each id needs entries
 * under logAdvice.
 */
function Insight({ insight, places, onJumpToLine, onAction }: InsightProps) {
  const { t } = useTranslation('dashboard');
  const { id, severity, lineIndices } = insight;
  // The solution text and the action both depend on the places this dashboard can link to. Without
  // an action, no button is rendered.
  const { solution, action } = adviceFor(insight, places);
  const { icon: Icon, colour } = SEVERITIES[severity];
  // Negative when there are fewer lines than the limit: 1 line gives -2 and shows nothing more,
  // while 5 lines give 2 and show three links and the remaining count.
  const hidden = lineIndices.length - SHOWN_LINES;
  return (
    <li className="flex gap-2.5 border-t px-3 py-2.5">
      <Icon className={cx('mt-0.5 size-4 shrink-0', colour)} aria-hidden />
      <div className="selectable min-w-0 flex-1">
        <p className="flex flex-wrap items-baseline gap-x-3">
          <strong className="font-semibold">{t(`logAdvice.${id}.title`)}</strong>
          <span className="flex items-baseline gap-1.5 text-xs text-muted">
            {t('logs.insights.foundAt')}
            {lineIndices.slice(0, SHOWN_LINES).map((lineIndex) => (
              <button
                key={lineIndex}
                type="button"
                title={t('logs.insights.jumpToLineTitle')}
                onClick={() => onJumpToLine(lineIndex)}
                className="rounded-sm font-mono text-accent hover:underline"
              >
                L{lineIndex + 1}
              </button>
            ))}
            {hidden > 0 && t('logs.insights.moreLines', { count: hidden })}
          </span>
        </p>
        <p className="text-xs text-muted">{t(`logAdvice.${id}.description`)}</p>
        <p className="mt-1 text-xs">
          <span className="font-medium">{t('logs.insights.suggestedFix')}</span> {t(solution)}
        </p>
      </div>
      {action && (
        <Button size="small" onClick={() => onAction(action)} className="self-center">
          {t(`logAdvice.actions.${action.label}`)}
          {action.type === 'open-crash-report' ? <FileText aria-hidden /> : <ArrowRight aria-hidden />}
        </Button>
      )}
    </li>
  );
}
