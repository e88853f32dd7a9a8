export type CloseBehavior = 'quit' | 'tray';
export type UpdateChannel = 'latest' | 'beta';

/** The user's settings, stored by the host and mirrored in every window. */
export interface UserPreferences {
  readonly defaultPlayitRegion: string;
  readonly playitAgentRegion: string;
  readonly playitAllowIpv6: boolean;
  /** The tunnel agent for which the application has last chosen `defaultPlayitRegion`. */
  readonly playitRegionalDefaultAgentId?: string;
  readonly defaultServerDirectory?: string;
  readonly closeBehavior?: CloseBehavior;
  readonly analyticsEnabled: boolean;
  readonly discordPresenceEnabled: boolean;
  readonly discordShowServers: boolean;
  readonly discordShowSiteLink: boolean;
  readonly updateChannel: UpdateChannel;
  readonly lastSeenVersion?: string;
  readonly openOnStartup: boolean;
  readonly autoUpdatesEnabled: boolean;
  readonly language?: string;
  readonly initialSetupCompleted?: boolean;
  readonly installedAt?: string;
  readonly acceptedPolicyIds: readonly string[];
  readonly dismissedBannerIds: readonly string[];
}

/** The known part while the preferences cannot be read. */
export type PreferenceSnapshot = Partial<UserPreferences> & Pick<UserPreferences, 'analyticsEnabled'>;
