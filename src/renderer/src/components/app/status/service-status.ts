/** An incident from the status page of the product's own services. */
export interface ServiceIncident {
  /** The id in the address of the incident's page. */
  readonly id?: string;
  readonly title: string;
  readonly description: string;
  readonly severity: string;
}

export interface ProductStatus {
  readonly quorlStatus: 'unknown' | 'operational' | 'degraded' | 'offline';
  /** The name on the status page; empty until it has answered. */
  readonly quorlStatusName: string;
  readonly activeIncidents: readonly ServiceIncident[];
  readonly isQuorlDown: boolean;
}

interface PlayitAnnouncement {
  readonly id: string;
  readonly category: string;
  readonly title: string;
  readonly details: string;
  readonly status: string;
}

interface PlayitReroutedNetwork {
  readonly name: string;
  readonly status: string;
  readonly datacenterIpv4?: string;
}

export interface PlayitServiceStatus {
  readonly status: string;
  readonly announcements: readonly PlayitAnnouncement[];
  /** The data centres that do not work as usual. */
  readonly reroutedNetworks: readonly PlayitReroutedNetwork[];
  readonly isDown: boolean;
}

/* Both answers come from outside services, so missing or unexpected values are read as undefined. */
const field = (value: unknown, ...path: readonly string[]): unknown =>
  path.reduce<unknown>(
    (inner, name) => (inner === null || inner === undefined ? undefined : Object(inner)[name]),
    value,
  );
const text = (value: unknown, ...path: readonly string[]): string => {
  const fieldValue = field(value, ...path);
  return typeof fieldValue === 'string' || typeof fieldValue === 'number' ? String(fieldValue) : '';
};
const list = (value: unknown, ...path: readonly string[]): readonly unknown[] | undefined => {
  const fieldValue = field(value, ...path);
  return Array.isArray(fieldValue) ? fieldValue : undefined;
};
const isDownStatus = (status: string): boolean => ['offline', 'down'].includes(status.toLowerCase());

const incidentOf = (incident: unknown): ServiceIncident => ({
  id: text(incident, '_id') || undefined,
  title: text(incident, 'title') || 'Incident in progress',
  description: text(incident, 'description'),
  severity: text(incident, 'incidentSeverity', 'name') || 'Incident',
});

function stateOf(overall: unknown): 'operational' | 'degraded' | 'offline' {
  if (field(overall, 'isOperationalState') === true) return 'operational';
  // Priority 2 is the status page's number for a degraded service.
  const isDegraded = /degrade/i.test(text(overall, 'name')) || field(overall, 'priority') === 2;
  return isDegraded ? 'degraded' : 'offline';
}

/** The names for states that the status page does not name. */
const NAMES = { operational: 'Operational', degraded: 'Degraded', offline: 'Offline' };

/** Reads the overview of the status page. An answer without a list of incidents keeps the previous ones. */
export function readProductStatus(overview: unknown, before: ProductStatus): ProductStatus {
  const overall = field(overview, 'overallStatus');
  const quorlStatus = overall ? stateOf(overall) : 'operational'; // a page without a status reports no problem
  const activeIncidents = list(overview, 'activeIncidents')?.map(incidentOf) ?? before.activeIncidents;
  // A period without an end is the current one.
  const isPartDown = list(overview, 'monitorStatusTimelines')?.some(
    (period) => field(period, 'endsAt') === null && /offline/i.test(text(period, 'monitorStatus', 'name')),
  );
  return {
    quorlStatus,
    quorlStatusName: text(overall, 'name') || NAMES[quorlStatus],
    activeIncidents,
    isQuorlDown: quorlStatus === 'offline' || isPartDown === true || activeIncidents.some(isSevere),
  };
}

export const isSevere = ({ severity }: ServiceIncident): boolean => /critical|outage/i.test(severity);

/** Reads the status feed of the tunnel service. */
export function readPlayitStatus(feed: unknown): PlayitServiceStatus {
  const networks = list(feed, 'networks') ?? [];
  const services = list(feed, 'services') ?? [];
  const status = text(feed, 'status') || 'unknown';
  const categories = list(feed, 'announcements', 'current', 'categories') ?? [];
  return {
    status,
    announcements: categories.flatMap((group) => {
      const category = text(group, 'category') || 'General';
      return (list(group, 'elements') ?? []).map((element) => ({
        id: text(element, 'id') || `${category}-${text(element, 'title')}`,
        category,
        title: text(element, 'title') || 'Playit Announcement',
        details: text(element, 'details'),
        status: text(element, 'status') || 'Notice',
      }));
    }),
    reroutedNetworks: networks
      .filter((network) => text(network, 'status').toLowerCase() !== 'online')
      .map((network) => ({
        name: text(network, 'name') || 'Datacenter',
        status: text(network, 'status') || 're-routed',
        datacenterIpv4: text(network, 'ipv4', 'datacenter') || undefined,
      })),
    isDown:
      // Unlike in the parts below, "Down" with a capital letter does not count here.
      status === 'offline' ||
      status === 'down' ||
      [...networks, ...services].some((part) => isDownStatus(text(part, 'status'))),
  };
}
