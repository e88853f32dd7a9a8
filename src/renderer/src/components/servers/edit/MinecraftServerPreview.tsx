/*
 * Draws a server's entry as it looks in the game's server list, with icon, name, player count and
 * message. The message is parsed into lines of styled segments, of which the first two are drawn.
 * The same parsed lines decide the warnings about ignored lines and about lines that are too wide.
 * Both the server dialog and the message editor use it, and it holds no state of its own, so it
 * follows whatever they pass in.
 */
import { Pencil, TriangleAlert } from 'lucide-react';
import { useMemo } from 'react';
import { editionOf } from '#shared/rules/server-kinds';
import type { ServerRecord } from '#shared/types/server-record';
import { cx } from '../../../lib/cx';
import { useTranslation } from '../../../locales/useTranslation';
import { Badge } from '../../ui/Badge';
import { Button } from '../../ui/Button';
import { ServerIcon } from '../../ui/ServerIcon';
import { Tooltip } from '../../ui/Tooltip';
import { DIRT } from './dirt';
import { gameText, MotdLine } from './MotdLine';
import { MAX_LINES, parseMotdToLines, supportsCustomColours, widthOf } from './motd-text';

/** Wider lines are truncated on some screens. The editor already warns at `LINE_WIDTH`. */
const LONG = 270;
/** Truncates long lines. Spaces that centre a line are kept, with their width in the game. */
const LINE = 'overflow-hidden text-ellipsis whitespace-pre [word-spacing:0.245em]';

interface Props {
  /** With the edited name and icon. */
  readonly server: ServerRecord;
  /**
   * The message in its stored form. It is parsed here, so callers do not prepare segments.
   */
  readonly motd: string;
  /**
   * Shown after a fixed "0/", since the preview does not know how many players are online.
   */
  readonly maxPlayers: number;
  /**
   * Leaving it out hides the edit button, as the message editor does because the user is already
   * editing there.
   */
  readonly onEdit?: () => void;
}

/** The server as players see it in the game's server list. */
export function MinecraftServerPreview({ server, motd, maxPlayers, onEdit }: Props) {
  const { t } = useTranslation('dashboard');
  // Decides how colour codes are parsed, so the same text can look different on two servers.
  const hasCustomColours = supportsCustomColours(server);
  // Parsing is repeated only when the text or the colour support changes, not when the user types
  // a new name.
  const lines = useMemo(() => parseMotdToLines(motd, hasCustomColours), [motd, hasCustomColours]);
  // Missing lines become empty lists. An empty first line shows the default message, and an empty
  // second one shows a space that keeps its height.
  const [first = [], second = []] = lines;
  // Counts the lines beyond the limit. With a limit of 2, a message of 3 lines gives 1, and a
  // message of 1 line gives 0 instead of -1.
  const extra = Math.max(0, lines.length - MAX_LINES);
  // Only the two drawn lines are measured. A width of exactly 270 is still accepted, and 271
  // warns.
  const isLong = [first, second].some((line) => widthOf(line) > LONG);
  const warns = extra > 0 || isLong;
  // Both problems can occur together. The tooltip then explains both, while the short label names
  // the extra lines, because those are not drawn at all.
  return (
    <section aria-label={t('motd.preview.title')} className="flex flex-col gap-2">
      <header className="flex h-8 items-center gap-2">
        <h3 className="font-medium">{t('motd.preview.title')}</h3>
        {editionOf(server.serverType) === 'bedrock' && <Badge>{t('motd.preview.bedrockBadge')}</Badge>}
        <span className="ml-auto" />
        {warns && (
          <Tooltip
            text={
              t('motd.preview.limitExplanation') +
              (extra > 0 ? t('motd.preview.ignoredLinesNote') : '') +
              (isLong ? t('motd.preview.overflowExplanation') : '')
            }
          >
            <button
              type="button"
              className="flex h-6 min-w-0 cursor-default items-center gap-1.5 rounded-md bg-starting/14 px-2 text-xs text-starting"
            >
              <TriangleAlert aria-hidden className="size-3.5 shrink-0" />
              <span className="truncate">
                {t(extra > 0 ? 'motd.preview.exceedsLimitWarn' : 'motd.preview.overflowWarn')}
              </span>
            </button>
          </Tooltip>
        )}
        {onEdit && (
          <Button onClick={onEdit}>
            <Pencil aria-hidden />
            {t('motd.preview.editMotd')}
          </Button>
        )}
      </header>
      <div
        style={{ backgroundImage: DIRT }}
        className={cx(
          'flex justify-center gap-3 overflow-hidden rounded-lg border bg-size-[160px] p-3 [image-rendering:pixelated]',
          warns ? 'border-starting' : 'border-line-strong',
        )}
      >
        <ServerIcon server={server} className="size-16" />
        {/* Twice the width in the game, so that centred lines appear centred. */}
        <div className="max-w-135 min-w-0 flex-1 text-[1.125rem]/5.5 whitespace-pre">
          <div className="flex items-center gap-3">
            <span style={gameText('#FFFFFF')} className="min-w-0 flex-1 truncate">
              {server.name}
            </span>
            <span style={gameText('#AAAAAA')}>0/{maxPlayers}</span>
            <ConnectionBars label={t('motd.preview.connectionBars')} />
          </div>
          <div className={LINE}>
            {first.length > 0 ? (
              <MotdLine segments={first} />
            ) : (
              <span style={gameText('#555555')}>{t('motd.preview.defaultMotd')}</span>
            )}
          </div>
          <div className={LINE}>{second.length > 0 ? <MotdLine segments={second} /> : ' '}</div>
        </div>
      </div>
      {extra > 0 && (
        <p className="text-xs text-danger">{t('motd.preview.extraLinesIgnored', { count: extra })}</p>
      )}
    </section>
  );
}

/**
 * Bar numbers from left to right; position and height are both derived from them.
 */
const BARS = [1, 2, 3, 4, 5];

/**
 * The bars are one unit wide with gaps of one unit, and they share the bottom edge at 8. Bar 1 has
 * x 0, y 6 and height 2; bar 5 has x 8, y 2 and height 6.
 */
function ConnectionBars({ label }: { readonly label: string }) {
  return (
    <svg
      viewBox="0 0 10 8"
      role="img"
      aria-label={label}
      className="h-4 w-5 shrink-0"
      shapeRendering="crispEdges"
    >
      <title>{label}</title>
      {BARS.map((bar) => (
        <rect key={bar} x={bar * 2 - 2} y={7 - bar} width={1} height={bar + 1} fill="#55FF55" />
      ))}
    </svg>
  );
}
