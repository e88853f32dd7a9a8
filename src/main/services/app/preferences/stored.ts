import { posix, win32 } from 'node:path';
import { suitsEveryServer } from '#shared/rules/server-names';
import { isPlayitCreationRegion } from '#shared/rules/tunnel-regions';
import type { UserPreferences } from '#shared/types/preferences';

/** The content of the file. Keys of other versions are kept. */
export type StoredPreferences = Readonly<Record<string, unknown>>;

export const isStoredPreferences = (read: unknown): read is StoredPreferences =>
  typeof read === 'object' && read !== null && !Array.isArray(read);

const isText = (value: unknown): value is string => typeof value === 'string';
const text = (value: unknown) => (isText(value) ? value : undefined);
const flag = (value: unknown) => (typeof value === 'boolean' ? value : undefined);
const texts = (value: unknown) => (Array.isArray(value) ? value.filter(isText) : []);
const oneOf = <Choice extends string>(value: unknown, ...choices: readonly Choice[]) =>
  choices.find((choice) => choice === value);

/** The preferences in the file. An invalid value counts as not set. */
export const preferencesFrom = (stored: StoredPreferences): UserPreferences => ({
  defaultPlayitRegion: isPlayitCreationRegion(stored.defaultPlayitRegion)
    ? stored.defaultPlayitRegion
    : 'global',
  playitAgentRegion: text(stored.playitAgentRegion) ?? 'automatic',
  playitAllowIpv6: flag(stored.playitAllowIpv6) ?? true,
  playitRegionalDefaultAgentId: text(stored.playitRegionalDefaultAgentId),
  defaultServerDirectory: text(stored.defaultServerDirectory),
  closeBehavior: oneOf(stored.closeBehavior, 'quit', 'tray'),
  analyticsEnabled: flag(stored.analyticsEnabled) ?? true,
  discordPresenceEnabled: flag(stored.discordPresenceEnabled) ?? true,
  discordShowServers: flag(stored.discordShowServers) ?? true,
  discordShowSiteLink: flag(stored.discordShowSiteLink) ?? true,
  updateChannel: oneOf(stored.updateChannel, 'latest', 'beta') ?? 'latest',
  lastSeenVersion: text(stored.lastSeenVersion),
  openOnStartup: flag(stored.openOnStartup) ?? false,
  autoUpdatesEnabled: flag(stored.autoUpdatesEnabled) ?? true,
  language: text(stored.language),
  initialSetupCompleted: flag(stored.initialSetupCompleted),
  installedAt: text(stored.installedAt),
  acceptedPolicyIds: texts(stored.acceptedPolicyIds),
  dismissedBannerIds: texts(stored.dismissedBannerIds),
});

/** Versions before the first-launch dialog stored at least one of these keys. */
const KEYS_OF_EARLIER_VERSIONS = [
  'defaultServerDirectory',
  'lastSeenVersion',
  'closeBehavior',
  'autoUpdatesEnabled',
];
const INSTALLED_BEFORE_THE_DIALOG = '2025-08-20T00:00:00.000Z';

/**
 * Adds the values that a new file needs. A user of an earlier version has already accepted the terms. A new user first
 * sees the dialog about them, and no analytics are sent before that.
 */
export function withInitialValues(stored: StoredPreferences, recommendedFolder: string): StoredPreferences {
  const lacks = (key: string) => stored[key] == null;
  const added: Record<string, unknown> = {};
  if (flag(stored.initialSetupCompleted) === undefined) {
    const usedBefore = !KEYS_OF_EARLIER_VERSIONS.every(lacks);
    added.initialSetupCompleted = usedBefore;
    if (usedBefore && lacks('installedAt')) added.installedAt = INSTALLED_BEFORE_THE_DIALOG;
  }
  if (lacks('defaultServerDirectory')) added.defaultServerDirectory = recommendedFolder;
  if (lacks('analyticsEnabled')) added.analyticsEnabled = true;
  return Object.keys(added).length > 0 ? { ...stored, ...added } : stored;
}

interface Machine {
  readonly platform: NodeJS.Platform;
  readonly env: NodeJS.ProcessEnv;
  readonly home: string;
  readonly userDataDir: string;
  readonly isForbidden: (folder: string) => boolean;
}

/** The default folder for servers, until the user chooses one. */
export function recommendedServerFolder(name: string, machine: Machine): string {
  if (machine.platform !== 'win32') return posix.join(machine.home, name);
  const usual = win32.join(machine.env.LOCALAPPDATA || machine.userDataDir, name);
  // Some user names contain characters with which servers do not run. All users may create folders on the system drive.
  const isUnsuitable = machine.isForbidden(usual) || !suitsEveryServer(usual);
  return isUnsuitable ? win32.join(machine.env.SystemDrive || 'C:', '\\', name) : usual;
}
