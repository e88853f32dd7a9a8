import { DEFAULT_SERVICES } from '#shared/settings/services';

/** The product's own site, as a few texts name it. */
export const SITE = DEFAULT_SERVICES.webDomain;
