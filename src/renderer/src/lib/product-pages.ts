import { openPage } from './open-page';
import { services } from './services';

const { webDomain, supportSite, statusPage, tunnels } = services;

/** Where people read about the product, and where they get help. */
const SITES = {
  website: `https://${webDomain}`,
  support: supportSite,
  status: statusPage,
  /** Of the tunnel service; empty when it has none. */
  tunnelStatus: tunnels.statusPage,
} as const;

type Site = keyof typeof SITES;

export const openProductPage = (site: Site, path = ''): void => void openPage(SITES[site] + path);

/** How a site is called where a link leads there. */
export const siteName = (site: Site): string => SITES[site].replace(/^https?:\/\//, '');
