import { StandIn } from '../frame';

/** As the status page of the product's services answers when all is well. */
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
