import { StandIn } from '../stand-in';

/** The response of the status page when all services work. */
const WELL = {
  overallStatus: { name: 'Operational', isOperationalState: true, priority: 1 },
  monitorStatusTimelines: [],
  activeIncidents: [],
};

/** The status page of the product's own services. */
export function productStatus() {
  const state: { overview: Readonly<Record<string, unknown>> } = { overview: WELL };
  const standIn = new StandIn(
    'product-status',
    { 'POST /status-page-api/overview/:page': () => ({ json: state.overview }) },
    (url) => ({ statusPage: url }),
  );
  return Object.assign(standIn, { state });
}
