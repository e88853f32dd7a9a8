/*
 * Creates the one analytics service that importers of this module share, and passes on the helpers
 * and types that belong to it. The service is built when the module is first loaded, so the
 * version and traffic type are fixed from then on.
 */
import { services } from '#node/services';
import { application, switchValue } from '../../../application';
import { userPreferencesService } from '../preferences';
import { AnalyticsService } from './service';

export { getDetailedOsInfo, type OsDetails, osFamilyFor } from './os-details';
export type { AnalyticsData, TrackOptions } from './service';
export { AnalyticsService };

/**
 * The mark for internal tests wins over packaging, whether it comes from the environment or from
 * the switch. Other values are ignored.
 */
function trafficType(): string {
  const internal = [process.env.QUORL_TRAFFIC, switchValue(application.argv, 'traffic')];
  if (internal.includes('internal_test')) return 'internal_test';
  return application.isPackaged ? 'production' : 'dev';
}

export const analyticsService = new AnalyticsService({
  userDataDir: application.userDataDir,
  preferences: userPreferencesService,
  // A function, so the settings are looked up when it is called and not at import. Only an
  // unpackaged run can redirect the endpoint, and it keeps the other settings.
  settings: () => {
    const { analytics } = services();
    const ownEndpoint = application.isPackaged ? undefined : process.env.POSTHOG_HOST;
    return ownEndpoint ? { ...analytics, endpoint: ownEndpoint } : analytics;
  },
  appVersion: application.version,
  trafficType: trafficType(),
});
