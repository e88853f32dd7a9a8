/*
 * Supplies the Spanish lines for a dashboard with no servers, under flat dotted keys.
 */
import type { enDashboard } from '../en/dashboard';
import type { Translated } from '../normalizeResource';

/**
 * theOceanIs ends in a space so that lonelyWord can follow it: "El océano está solitario...".
 */
export const esDashboard: Translated<typeof enDashboard> = {
  'dashboard.localServers.theOceanIs': 'El océano está ',
  'dashboard.localServers.lonelyWord': 'solitario...',
  'dashboard.localServers.settleIn':
    'Aún no hay servidores aquí. Ponte cómodo mientras el mar está en calma.',
};
