import { openPage } from './open-page';
import { services } from './services';

const { webDomain, supportSite, statusPage, tunnels } = services;

/** The product's web pages. */
const SITES = {
  website: `https://${webDomain}`,
  support: supportSite,
  status: statusPage,
  /** The status page of the tunnel service; empty if it has none. */
  tunnelStatus: tunnels.statusPage,
} as const;

type Site = keyof typeof SITES;

export const openProductPage = (site: Site, path = ''): void => void openPage(SITES[site] + path);

/** The address of a site as shown in links. */
export const siteName = (site: Site): string => SITES[site].replace(/^https?:\/\//, '');
