import { parseVersion } from '../lib/versions';

/** What the makers tell all users, or some of them. Columns that are empty set no limit. */
export interface AppBanner {
  readonly id: string;
  readonly title: string;
  readonly message: string | null;
  readonly type: string | null;
  readonly action_label: string | null;
  /** "dialog:" and a dialog's name, or an address. */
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

/** New terms that every user has to agree to. */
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

export interface Target {
  readonly version: string;
  /** As Node names them. */
  readonly platform: string;
  readonly arch: string;
  readonly now: Date;
}

type Numbers = readonly [number, number, number];

const numbersOf = (version: string): Numbers => {
  const [major = 0, minor = 0, patch = 0] = parseVersion(version).numbers;
  return [major, minor, patch];
};

const compare = (one: Numbers, other: Numbers): number =>
  one[0] - other[0] || one[1] - other[1] || one[2] - other[2];

/** The first version that is too new when so many of these numbers are fixed. */
const above = (numbers: Numbers, fixed: number): Numbers => {
  if (fixed <= 0) return [Number.POSITIVE_INFINITY, 0, 0];
  const raised = numbers.map((number, place) => (place < fixed ? number : 0));
  raised[fixed - 1] = (raised[fixed - 1] ?? 0) + 1;
  return [raised[0] ?? 0, raised[1] ?? 0, raised[2] ?? 0];
};

/** From the first, and up to but without the second. */
type Span = readonly [from: Numbers, to: Numbers];

/** A sign, numbers, and what "-beta.1" and "+build" add to them. */
const COMPARATOR =
  /^(\^|~>?|[<>]=?|=)?v?((?:\d+|[x*])(?:\.(?:\d+|[x*])){0,2})(-[\da-z.-]+)?(?:\+[\da-z.-]+)?$/i;

/**
 * What one part of a range lets through: "^1.2", ">=0.11.0-beta.1", "1.x". Undefined when it cannot be read. The
 * versions that are tested are finished ones, and these come after all trials of the same number.
 */
function spanOf(part: string): Span | undefined {
  const [, sign = '', text = '', trial] = COMPARATOR.exec(part) ?? [];
  const given = text.split('.');
  if (!text || (trial && given.length < 3)) return undefined;
  const open = given.findIndex((number) => /[x*]/i.test(number));
  const fixed = open >= 0 ? open : given.length;
  const from = numbersOf(given.slice(0, fixed).join('.'));
  const end: Numbers = [Number.POSITIVE_INFINITY, 0, 0];
  const next = trial && fixed === 3 ? from : above(from, fixed);
  switch (sign) {
    case '>=':
      return [from, end];
    case '>':
      return [next, end];
    case '<':
      return [[0, 0, 0], from];
    case '<=':
      return [[0, 0, 0], next];
    case '^': {
      const firstSet = from.findIndex((number) => number > 0);
      return [from, above(from, Math.min(fixed, firstSet < 0 ? fixed : firstSet + 1))];
    }
    case '~':
    case '~>':
      return [from, above(from, Math.min(fixed, 2))];
    default:
      return [from, next];
  }
}

/** Whether a version is in a range such as ">=0.10 <0.12 || 1.x". One that cannot be read holds no version. */
export function isInVersionRange(version: string, range: string): boolean {
  if (parseVersion(version).numbers.length === 0) return false;
  const own = numbersOf(version);
  return range.split('||').some((alternative) => {
    const parts = alternative
      .trim()
      .replace(/^(\S+)\s+-\s+(\S+)$/, '>=$1 <=$2')
      .replace(/([<>=^~])\s+/g, '$1')
      .split(/\s+/);
    return parts.every((part) => {
      const span = spanOf(part);
      return span !== undefined && compare(own, span[0]) >= 0 && compare(own, span[1]) < 0;
    });
  });
}

const fitsVersion = (version: string, range: string | null): boolean =>
  !range?.trim() || isInVersionRange(version, range.trim());

/** NaN, which is neither before nor after anything, for what names no moment. */
const moment = (text: string | null | undefined): number => Date.parse(text ?? '');

const PLATFORMS: Readonly<Record<string, string>> = { windows: 'win32', mac: 'darwin', macos: 'darwin' };

const holds = (list: readonly string[] | null, own: string, names = PLATFORMS): boolean =>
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
    !(moment(banner.starts_at) > now) &&
    !(moment(banner.expires_at) <= now) &&
    holds(banner.target_platforms, target.platform) &&
    holds(banner.target_architectures, target.arch, {}) &&
    fitsVersion(target.version, banner.target_version_range) &&
    (banner.non_dismissable === true || !dismissedIds.includes(banner.id))
  );
}

/** Whoever has installed the application since has agreed to it then. */
export const isPolicyUpdateTargeted = (
  policy: PolicyUpdate,
  version: string,
  installedAt: string | undefined,
  acceptedIds: readonly string[],
): boolean =>
  policy.is_active === true &&
  !acceptedIds.includes(policy.id) &&
  !(moment(policy.published_at || policy.created_at) <= moment(installedAt)) &&
  fitsVersion(version, policy.target_version_range);
