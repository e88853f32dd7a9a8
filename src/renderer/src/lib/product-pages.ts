import { host } from './host';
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

/** Opens a page in the user's browser. The host says when there is none. */
export const openProductPage = (site: Site, path = ''): void =>
  void host()
    .openExternal(SITES[site] + path)
    .catch(() => {});

/** How a site is called where a link leads there. */
export const siteName = (site: Site): string => SITES[site].replace(/^https?:\/\//, '');
