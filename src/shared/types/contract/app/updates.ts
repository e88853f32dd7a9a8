import type { Failure } from '../../../texts/failures';
import type { PlainResult } from '../../result';
import type { Request } from '../request';

/** How the application was installed, which determines how it is updated. "direct": it can update itself. */
export type PackageManager = 'direct' | 'apt' | 'snap' | 'flatpak' | 'brew';

/** A newer version that the user must start or install. */
export interface UpdateInfo {
  readonly currentVersion: string;
  readonly latestVersion: string;
  readonly releaseDate?: string;
  readonly platform: string;
  readonly detectedManager: PackageManager;
  /** A command for the terminal; empty when the application updates itself. */
  readonly updateCommand: string;
  readonly downloadUrl: string;
  /** This version has failed here, and is tried again only at the user's request. */
  readonly hasFailedHere?: boolean;
}

/** Why a check has failed: in English for logs, and as a failure that the window translates. */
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
 * The state of an update that the application can install. "ready": downloaded, and UPDATE_DOWNLOADED says when it
 * will be installed. "offered": waits for the user. "left": has failed to start here.
 */
export type UpdateState = 'downloading' | 'ready' | 'offered' | 'left';

export interface AppUpdateCheckResult extends CheckResult {
  /** "auto": the application downloads and installs the update itself. */
  readonly type: 'auto' | 'manual';
  readonly updateState?: UpdateState;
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
   * "now": the application closes in a second and restarts as the new version. "later": a server, a creation or other
   * work is running, and the update is installed when the application is closed or idle. "done": a package manager
   * has installed it, and the application's next start uses it. "removed": a package manager has removed this version.
   */
  readonly installs: 'now' | 'later' | 'done' | 'removed';
}

export interface UpdateRequests {
  /** Downloads the available update. Succeeds when the download is complete. */
  START_APP_UPDATE: Request<[], PlainResult>;
}

/** Requests with individual channel names. */
export interface UpdatePlainRequests {
  CHECK_FOR_APP_UPDATES: Request<[], AppUpdateCheckResult>;
  /** `force` offers the download page even without a newer version. */
  CHECK_FOR_MANUAL_UPDATE: Request<[force?: boolean], ManualUpdateCheckResult>;
}

export interface UpdatePlainEvents {
  /** An update is being downloaded automatically. The window stays usable. */
  UPDATE_AVAILABLE: [];
  UPDATE_AVAILABLE_MANUAL: [info: UpdateInfo];
  UPDATE_DOWNLOADING: [progress: UpdateProgress];
  UPDATE_DOWNLOADED: [update: DownloadedUpdate];
  UPDATE_NOT_AVAILABLE: [];
  /** The download or installation has failed, and the present version continues. Failed checks are not reported. */
  UPDATE_ERROR: [failure: Failure];
}
