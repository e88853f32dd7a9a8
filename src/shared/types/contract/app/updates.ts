import type { Failure } from '../../../texts/failures';
import type { PlainResult } from '../../result';
import type { Request } from '../request';

/** How the application came onto this computer, which decides how it is renewed. "direct": it can renew itself. */
export type PackageManager = 'direct' | 'apt' | 'snap' | 'flatpak' | 'brew';

/** A newer version that the user must start or install. */
export interface UpdateInfo {
  readonly currentVersion: string;
  readonly latestVersion: string;
  readonly releaseDate?: string;
  readonly platform: string;
  readonly detectedManager: PackageManager;
  /** To be typed into a terminal; empty where the application renews itself. */
  readonly updateCommand: string;
  readonly downloadUrl: string;
  /** The application went back to the present version, and tries this one again only when the user wants it. */
  readonly hasFailedHere?: boolean;
}

/** Why a check has failed: in English for logs, and for the window to put into words. */
type CheckFailure = Partial<Pick<Extract<PlainResult, { success: false }>, 'error' | 'failure'>>;

interface CheckResult extends CheckFailure {
  readonly hasUpdate: boolean;
  readonly isUpToDate: boolean;
  readonly currentVersion: string;
  readonly latestVersion?: string;
}

export interface ManualUpdateCheckResult extends CheckResult {
  readonly updateInfo?: UpdateInfo;
}

/**
 * What becomes of a newer version that the application can install itself. A "ready" one lies on this computer, and
 * UPDATE_DOWNLOADED tells when it is installed; an "offered" one waits for the user; one is "left" that did not start here.
 */
export type UpdateCourse = 'downloading' | 'ready' | 'offered' | 'left';

export interface AppUpdateCheckResult extends CheckResult {
  /** "auto": the application downloads and installs the update itself. */
  readonly type: 'auto' | 'manual';
  readonly course?: UpdateCourse;
}

export interface UpdateProgress {
  /** A whole number from 0 to 100. */
  readonly percent: number;
  readonly transferred: number;
  readonly total: number;
}

export interface DownloadedUpdate {
  readonly version: string;
  /**
   * "now": the application closes in a second and comes back as the new version. "later": a server, a creation or the
   * like is in the way; it is installed when the application is next closed, or found with nothing to do. "done": a
   * package manager has installed it, and the next start of the application uses it.
   */
  readonly installs: 'now' | 'later' | 'done';
}

export interface UpdateRequests {
  /** Downloads the update that was found; it succeeds when the download is complete. */
  START_APP_UPDATE: Request<[], PlainResult>;
}

/** Requests under a name of their own. */
export interface UpdatePlainRequests {
  CHECK_FOR_APP_UPDATES: Request<[], AppUpdateCheckResult>;
  /** `force` offers the download page even when nothing is newer. */
  CHECK_FOR_MANUAL_UPDATE: Request<[force?: boolean], ManualUpdateCheckResult>;
}

export interface UpdatePlainEvents {
  /** An update was found and is being downloaded without being asked for. The window stays usable. */
  UPDATE_AVAILABLE: [];
  UPDATE_AVAILABLE_MANUAL: [info: UpdateInfo];
  UPDATE_DOWNLOADING: [progress: UpdateProgress];
  UPDATE_DOWNLOADED: [update: DownloadedUpdate];
  UPDATE_NOT_AVAILABLE: [];
  /** The download or the installation has failed; the present version goes on. A failed check is no event. */
  UPDATE_ERROR: [failure: Failure];
}
