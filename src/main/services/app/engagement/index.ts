/*
 * Connects the page's usage messages to one engagement service, which is given the analytics
 * service to work with. Engagement messages are passed on with the window that sent them, and the
 * last reported screen is also kept here for other callers.
 */
import { services } from '#node/services';
import type { ScreenId } from '#shared/types/contract/app/engagement';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { application } from '../../../application';
import { handle, listen } from '../../../channels';
import type { ShellWindow } from '../../../shell';
import { analyticsService } from '../analytics';
import { EngagementService } from './service';

export const engagementService = new EngagementService({
  userDataDir: application.userDataDir,
  analytics: analyticsService,
  // Being a function, this reads the environment and project key when the service asks, not at
  // load. Only the exact value 'off' opts out; an unset variable leaves the decision to the
  // project key.
  isEnabledForBuild: () => process.env.QUORL_ENGAGEMENT !== 'off' && services().analytics.projectKey !== '',
});

/**
 * Stays null until the page first reports a screen.
 */
let screen: ScreenId | null = null;
/** The screen that the page reported last. */
export const getVisibleScreen = (): ScreenId | null => screen;

/** Registers the listeners for the page's usage messages. */
export function registerEngagementHandlers(mainWindow: () => ShellWindow | undefined): void {
  // Passes the getter itself, since there may be no window yet.
  engagementService.followWindow(mainWindow);
  listen(IPC_CHANNELS.ENGAGEMENT_SCREEN, ({ window }, message) => {
    // A message that is missing or has no screen clears the stored value.
    screen = message?.screen ?? null;
    engagementService.handleScreen(window, message);
  });
  listen(IPC_CHANNELS.ENGAGEMENT_INPUT, ({ window }, message) =>
    engagementService.handleInput(window, message),
  );
  listen(IPC_CHANNELS.ENGAGEMENT_RENDERER_VISIBILITY, ({ window }, message) =>
    engagementService.handleRendererVisibility(window, message),
  );
  listen(IPC_CHANNELS.ENGAGEMENT_AD_EVENT, ({ window }, message) =>
    engagementService.handleAd(window, message),
  );
}

export function registerAnalyticsHandlers(): void {
  // Tracking is not awaited, so the listener returns at once.
  listen(IPC_CHANNELS.ANALYTICS_SERVER_LAUNCH_SUCCESS, (_event, properties) => {
    void analyticsService.track('server_launch_success', properties);
  });
  handle(IPC_CHANNELS.ANALYTICS_GET_IDS, () => analyticsService.ensureIdsLoaded());
}
