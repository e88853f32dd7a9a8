import { coerce, satisfies } from 'semver';

/** A message of the makers to all users, or to some of them. Empty columns set no limit. */
export interface AppBanner {
  readonly id: string;
  readonly title: string;
  readonly message: string | null;
  readonly type: string | null;
  readonly action_label: string | null;
  /** "dialog:" and the name of a dialog, or a web address. */
  readonly action_url: string | null;
  readonly is_active: boolean;
  readonly starts_at: string | null;
  readonly expires_at: string | null;
  readonly target_platforms: readonly string[] | null;
  readonly target_architectures: readonly string[] | null;
  readonly target_version_range: string | null;
  readonly non_dismissable: boolean | null;
}

interface PolicyItem {
  readonly id: string;
  /** One line of Markdown. */
  readonly label: string;
}

/** New terms that every user has to accept. */
export interface PolicyUpdate {
  readonly id: string;
  readonly title: string;
  readonly description: string;
  readonly items: readonly PolicyItem[] | null;
  readonly is_active: boolean;
  readonly published_at: string | null;
  readonly created_at: string;
  readonly target_version_range: string | null;
}

interface Target {
  readonly version: string;
  /** The platform's name in Node. */
  readonly platform: string;
  readonly arch: string;
  readonly now: Date;
}

/** Whether a version is in a range such as ">=0.10 <0.12 || 1.x". An invalid range contains no version. */
export function isInVersionRange(version: string, range: string): boolean {
  const finished = coerce(version); // ranges name releases and include their pre-releases
  return finished !== null && satisfies(finished, range);
}

const fitsVersion = (version: string, range: string | null): boolean =>
  !range?.trim() || isInVersionRange(version, range.trim());

/** The time of a date text. Invalid dates are NaN, which is neither before nor after any time. */
const timeOf = (text: string | null | undefined): number => Date.parse(text ?? '');

const PLATFORMS: Readonly<Record<string, string>> = { windows: 'win32', mac: 'darwin', macos: 'darwin' };

/** An empty list names every computer. */
const isListed = (list: readonly string[] | null, own: string, names = PLATFORMS): boolean =>
  !list?.length ||
  list.some((name) => (names[name.toLowerCase()] ?? name.toLowerCase()) === own.toLowerCase());

export function isBannerTargeted(
  banner: AppBanner,
  target: Target,
  dismissedIds: readonly string[],
): boolean {
  const now = target.now.getTime();
  return (
    banner.is_active === true &&
    !(timeOf(banner.starts_at) > now) &&
    !(timeOf(banner.expires_at) <= now) &&
    isListed(banner.target_platforms, target.platform) &&
    isListed(banner.target_architectures, target.arch, {}) &&
    fitsVersion(target.version, banner.target_version_range) &&
    (banner.non_dismissable === true || !dismissedIds.includes(banner.id))
  );
}

/** A user who installed the application after the terms changed has accepted them during the installation. */
export const isPolicyUpdateTargeted = (
  policy: PolicyUpdate,
  version: string,
  installedAt: string | undefined,
  acceptedIds: readonly string[],
): boolean =>
  policy.is_active === true &&
  !acceptedIds.includes(policy.id) &&
  !(timeOf(policy.published_at || policy.created_at) <= timeOf(installedAt)) &&
  fitsVersion(version, policy.target_version_range);
