/*
 * Checks how the two status readers turn loosely shaped answers into fixed results. The product
 * reader also takes the previous status, from which it keeps only the incidents, and only when the
 * answer has no list of them. Several rows pass values of the wrong type on purpose, as the
 * readers must return a usable status instead of throwing.
 */
import { expect, it } from 'vitest';
import { type ProductStatus, readPlayitStatus, readProductStatus } from './service-status';

/**
 * The status and name here match no expected result, so carrying them over by mistake would fail a
 * row. The incident is minor, so keeping it does not make the product count as down.
 */
const BEFORE: ProductStatus = {
  quorlStatus: 'unknown',
  quorlStatusName: 'Before',
  activeIncidents: [{ title: 'Old', description: '', severity: 'Minor' }],
  isQuorlDown: false,
};
const WELL = { name: 'Operational', isOperationalState: true };
const incident = (severity: string) => ({ _id: 'i1', title: 'Slow', incidentSeverity: { name: severity } });

// The status and the down flag can disagree: an offline part or a major outage sets the flag while
// the overall status stays "operational". In the last row, 7 is a status without any readable
// field and so means offline, while the two broken incidents get the severity "Incident", which is
// not severe.
it.each<[string, unknown, ProductStatus['quorlStatus'], boolean]>([
  ['no data', {}, 'operational', false],
  ['everything operational', { overallStatus: WELL }, 'operational', false],
  ['a name that means degraded', { overallStatus: { name: 'Partially Degraded' } }, 'degraded', false],
  ['the priority of a degraded service', { overallStatus: { name: 'Slow', priority: 2 } }, 'degraded', false],
  ['any other priority', { overallStatus: { name: 'Maintenance', priority: 3 } }, 'offline', true],
  [
    'a part that is offline now',
    { overallStatus: WELL, monitorStatusTimelines: [{ endsAt: null, monitorStatus: { name: 'Offline' } }] },
    'operational',
    true,
  ],
  [
    'a part that was offline',
    { overallStatus: WELL, monitorStatusTimelines: [{ endsAt: '2026', monitorStatus: { name: 'Offline' } }] },
    'operational',
    false,
  ],
  ['an outage', { overallStatus: WELL, activeIncidents: [incident('Major Outage')] }, 'operational', true],
  ['a small incident', { overallStatus: WELL, activeIncidents: [incident('Minor')] }, 'operational', false],
  ['values of other types', { overallStatus: 7, activeIncidents: [null, 'text'] }, 'offline', true],
])('reads a status page with %s', (_case, overview, quorlStatus, isQuorlDown) => {
  expect(readProductStatus(overview, BEFORE)).toMatchObject({ quorlStatus, isQuorlDown });
});

it('keeps incidents when the status page omits the list, and removes those that are over', () => {
  expect(readProductStatus({}, BEFORE).activeIncidents).toEqual(BEFORE.activeIncidents);
  // An empty list is an answer in itself, so it clears the old incidents.
  expect(readProductStatus({ activeIncidents: [] }, BEFORE).activeIncidents).toEqual([]);
});

// A name from the page is shown as it stands, even when the priority makes the state offline. The
// fixed names only fill the gap, and a null status counts as operational.
it.each([
  [null, 'Operational'],
  [{ isOperationalState: true }, 'Operational'],
  [{ priority: 2 }, 'Degraded'],
  [{ priority: 3 }, 'Offline'],
  [{ name: 'Under maintenance', priority: 3 }, 'Under maintenance'],
])('names the state of %j: %s', (overallStatus, name) => {
  expect(readProductStatus({ overallStatus }, BEFORE).quorlStatusName).toBe(name);
});

// A network is listed as rerouted whenever its status is not "online" in any case of letters, but
// only "offline" or "down" makes the service count as down. The overall status is compared
// exactly, so "Down" has no effect there, although it does for a network.
it.each<[string, unknown, boolean, readonly string[]]>([
  ['everything online', { status: 'online', networks: [{ name: 'A', status: 'ONLINE' }] }, false, []],
  [
    'a rerouted data centre',
    { status: 'online', networks: [{ name: 'A', status: 'degraded' }] },
    false,
    ['A'],
  ],
  [
    'a data centre that is down',
    { status: 'online', networks: [{ name: 'A', status: 'Down' }] },
    true,
    ['A'],
  ],
  ['a service that is down', { status: 'online', services: [{ status: 'OFFLINE' }] }, true, []],
  ['an overall status of "down"', { status: 'down' }, true, []],
  ['an unknown overall status', { status: 'Down' }, false, []],
  ['values of other types', { networks: 'none', services: 3, announcements: [] }, false, []],
])('reads a status feed of the tunnel service with %s', (_case, feed, isDown, rerouted) => {
  const status = readPlayitStatus(feed);
  expect(status.isDown).toBe(isDown);
  expect(status.reroutedNetworks.map(({ name }) => name)).toEqual(rerouted);
});

it('lists the announcements of all categories', () => {
  // The second group has neither a category nor an id, so its id is built from the default
  // category and the title: "General-Hello".
  const categories = [
    { category: 'Network', elements: [{ id: 'a1', title: 'Work on the lines', details: 'Tonight' }] },
    { elements: [{ title: 'Hello' }] },
  ];
  expect(readPlayitStatus({ announcements: { current: { categories } } }).announcements).toEqual([
    { id: 'a1', category: 'Network', title: 'Work on the lines', details: 'Tonight', status: 'Notice' },
    { id: 'General-Hello', category: 'General', title: 'Hello', details: '', status: 'Notice' },
  ]);
});
