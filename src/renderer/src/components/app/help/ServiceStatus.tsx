/*
 * Summarises the outside services in one row and lists incidents and Playit news beneath it when
 * there are any. The states come from the service status store, and the refresh button asks that
 * store to fetch again. The network store can overrule them: while the app is cut off, stored
 * results are not shown as current, so the states read as unknown and the details are hidden.
 * Incidents and news share the ServiceMessage layout, and their lists go through withUniqueKeys to
 * get React keys.
 */
import { Activity, ArrowUpRight, ChevronDown, RefreshCw, TriangleAlert } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { cx } from '../../../lib/cx';
import { openProductPage, siteName } from '../../../lib/product-pages';
import { useTranslation } from '../../../locales/useTranslation';
import { Badge } from '../../ui/Badge';
import { Button } from '../../ui/Button';
import type { PlayitServiceStatus, ServiceIncident } from '../status/service-status';
import { stateName } from '../status/state-name';
import { selectIsCutOff, useNetworkStatusStore } from '../status/useNetworkStatusStore';
import { useServiceStatusStore } from '../status/useServiceStatusStore';
import { withUniqueKeys } from './unique-keys';

/**
 * Indexed directly by quorlStatus, so each state that the store can hold needs an entry here. The
 * unknown entry also serves while the app is cut off.
 */
const DOTS = { unknown: 'bg-faint', operational: 'bg-online', degraded: 'bg-starting', offline: 'bg-danger' };

/** Incidents are written in Markdown, but shown as plain text. */
const withoutMarks = (text: string): string => text.replaceAll('###', '').replaceAll('*', '');

/** The state of the outside services: a single line while all of them work. */
export function ServiceStatus() {
  const { t } = useTranslation('common');
  const { quorlStatus, quorlStatusName, activeIncidents, playitStatus, isFetching, fetchStatus } =
    useServiceStatusStore();
  // Starts open, so incidents are visible without a click. The choice is kept while the component
  // stays mounted, even if the details vanish and return.
  const [isOpen, setIsOpen] = useState(true);
  // Boolean turns the counts into true or false. A bare 0 would be printed by React when used as a
  // condition in the markup.
  const hasNews = Boolean(playitStatus?.announcements.length || playitStatus?.reroutedNetworks.length);
  const isCutOff = useNetworkStatusStore(selectIsCutOff);
  // Decides both whether the arrow button exists and whether the messages are rendered, so the
  // button never appears with nothing to unfold.
  const hasDetails = !isCutOff && (activeIncidents.length > 0 || hasNews);
  // Shared by the product and Playit, which both fall back to it while cut off.
  const notKnown = t('common.help.stateUnknown');
  // The name is empty until the status page has answered.
  const productState = stateName(quorlStatusName) || (isFetching ? t('networkStatus.checking') : notKnown);

  // The dot is hidden from assistive technology because the text beside it gives the state, and
  // role="status" has changes of that text announced. Refresh is disabled during a fetch, so this
  // button cannot start a second one. In the last condition playitStatus is tested next to hasNews
  // only to narrow its type, since hasNews is already false without it.
  return (
    <section className="shrink-0 rounded-xl border bg-background/60">
      <div className="flex min-h-11 items-center gap-4 pr-2 pl-4">
        <p role="status" className="flex min-w-0 flex-1 items-center gap-2 font-medium">
          <span
            aria-hidden
            className={cx('size-2 shrink-0 rounded-full', DOTS[isCutOff ? 'unknown' : quorlStatus])}
          />
          <span className="truncate">VezorIvarive: {isCutOff ? notKnown : productState}</span>
          {playitStatus && (
            <span className="ml-2 truncate font-normal text-muted">
              Playit: {isCutOff ? notKnown : stateName(playitStatus.status)}
            </span>
          )}
        </p>
        <div className="flex shrink-0 items-center">
          <Button variant="quiet" size="small" onClick={() => openProductPage('status')}>
            {t('common.help.statusPage')}
            <ArrowUpRight aria-hidden />
          </Button>
          <Button variant="quiet" size="small" disabled={isFetching} onClick={() => void fetchStatus()}>
            <RefreshCw aria-hidden className={cx(isFetching && 'animate-spin')} />
            {t('common.help.refresh')}
          </Button>
          {hasDetails && (
            <Button
              square
              variant="quiet"
              size="small"
              aria-label={t(isOpen ? 'common.help.showLess' : 'common.help.readMore')}
              aria-expanded={isOpen}
              onClick={() => setIsOpen(!isOpen)}
            >
              <ChevronDown aria-hidden className={cx('transition-transform', isOpen && 'rotate-180')} />
            </Button>
          )}
        </div>
      </div>
      {isOpen &&
        hasDetails &&
        withUniqueKeys(activeIncidents, ({ id, title }) => id ?? title).map(([key, incident]) => (
          <Incident key={key} incident={incident} />
        ))}
      {isOpen && hasDetails && playitStatus && hasNews && <PlayitNews status={playitStatus} />}
    </section>
  );
}

/**
 * The icon must be an svg placed directly in the row, because its size and offset are set by child
 * selectors on the wrapper.
 */
interface ServiceMessageProps {
  readonly icon: ReactNode;
  readonly title: string;
  readonly action?: ReactNode;
  readonly children: ReactNode;
}

/** One message about a service. */
const ServiceMessage = ({ icon, title, action, children }: ServiceMessageProps) => (
  <div className="flex gap-3 border-t px-4 py-2.5 [&>svg]:mt-0.5 [&>svg]:size-4 [&>svg]:shrink-0">
    {icon}
    <div className="min-w-0 flex-1">
      <h3 className="truncate font-medium">{title}</h3>
      {children}
    </div>
    {action}
  </div>
);

/**
 * One incident with its title, a button to its page, and a description if it has one. Marks are
 * removed before display: "### Fix **ready**" becomes " Fix ready", and line breaks are kept by
 * whitespace-pre-line.
 */
function Incident({ incident }: { readonly incident: ServiceIncident }) {
  const { t } = useTranslation('common');
  // Each incident unfolds on its own. Collapsed, the text is cut to two lines by CSS only, so the
  // full text is in the page either way.
  const [isExpanded, setIsExpanded] = useState(false);
  const { id, title, description } = incident;
  // Without an id no incident path is built, and the status site is opened without one. The id is
  // encoded so that it stays a single path segment: "a/b" becomes "/incidents/a%2Fb".
  const openPage = () => openProductPage('status', id && `/incidents/${encodeURIComponent(id)}`);
  return (
    <ServiceMessage
      icon={<TriangleAlert aria-hidden className="text-starting" />}
      title={t('common.help.activeIncident', { title })}
      action={
        <Button size="small" onClick={openPage}>
          {t('common.help.viewStatusPage')}
          <ArrowUpRight aria-hidden />
        </Button>
      }
    >
      {description && (
        <>
          <p
            className={cx('selectable text-xs whitespace-pre-line text-muted', !isExpanded && 'line-clamp-2')}
          >
            {withoutMarks(description)}
          </p>
          <div className="mt-1 flex gap-4 text-xs font-medium">
            <button
              type="button"
              className="rounded-sm hover:underline"
              onClick={() => setIsExpanded(!isExpanded)}
            >
              {t(isExpanded ? 'common.help.showLess' : 'common.help.readMore')}
            </button>
            <button type="button" className="rounded-sm hover:underline" onClick={openPage}>
              {t('common.help.officialUpdates')}
            </button>
          </div>
        </>
      )}
    </ServiceMessage>
  );
}

/**
 * Lists announcements first and rerouted networks after them, in one message. The caller renders
 * it only if at least one of the two lists has entries, so the list is not empty.
 */
function PlayitNews({ status }: { readonly status: PlayitServiceStatus }) {
  const { t } = useTranslation('common');
  // The link is shown only if siteName gives a name for the tunnel status site. For a network, the
  // pattern matches the whole state in any case: "Down" gives the offline text, while "downgraded"
  // does not. Other states are described as rerouted, with the address if there is one.
  return (
    <ServiceMessage
      icon={<Activity aria-hidden className="text-muted" />}
      title={t('common.help.statusNotices')}
      action={
        siteName('tunnelStatus') && (
          <Button variant="quiet" size="small" onClick={() => openProductPage('tunnelStatus')}>
            {siteName('tunnelStatus')}
            <ArrowUpRight aria-hidden />
          </Button>
        )
      }
    >
      <ul className="flex flex-col gap-1 text-xs text-muted">
        {withUniqueKeys(status.announcements, ({ id }) => id).map(
          ([key, { title, category, status: state, details }]) => (
            <li key={key}>
              <span className="font-medium text-text">{title}</span>{' '}
              <Badge>
                {category} • {state}
              </Badge>
              {details && <p className="selectable whitespace-pre-line">{details}</p>}
            </li>
          ),
        )}
        {withUniqueKeys(status.reroutedNetworks, ({ name }) => name).map(
          ([key, { name, status: state, datacenterIpv4: ip }]) => (
            <li key={key} className="flex flex-wrap items-center gap-x-2">
              <span className="font-medium text-text">{t('common.help.datacenterLabel', { name })}</span>
              {/^(?:offline|down)$/i.test(state) && t('common.help.datacenterOffline')}
              {!/^(?:offline|down)$/i.test(state) &&
                (ip ? t('common.help.trafficReroutedVia', { ip }) : t('common.help.trafficRerouted'))}
              <Badge className="capitalize">{state}</Badge>
            </li>
          ),
        )}
      </ul>
    </ServiceMessage>
  );
}
