import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { gt as isNewer, prerelease } from 'semver';
import { download } from '#node/download';
import { messageOf } from '#node/errors';
import { errorOf, FailureError, failureOf, knownFailureOf, refusalOf, toPlainResult } from '#node/failure';
import { JsonFile } from '#node/json-file';
import { SingleFlight } from '#node/single-flight';
import { runSteps, type Step } from '#node/steps';
import type { Failure } from '#shared/texts/failures';
import type {
  AppUpdateCheckResult,
  UpdateInfo,
  UpdateProgress,
  UpdateState,
} from '#shared/types/contract/app/updates';
import type { PlainResult } from '#shared/types/result';
import { application } from '../../../application';
import { analyticsService } from '../analytics';
import { sendToRenderer } from '../broadcast';
import { userPreferencesService } from '../preferences';
import { createDiskSpaceCheck, explainFullDisk } from './disk-space-check';
import { checkSignature, feedUrl, type Release, type ReleaseFile, readFeed } from './feed';
import type { UpdateInstaller } from './installers';

export type Trigger = 'startup' | 'interval' | 'user_initiated';

/** A newer version that is being downloaded and prepared. */
export interface Update {
  readonly release: Release;
  readonly file: ReleaseFile;
  readonly installer: UpdateInstaller;
  /** The path of the download. */
  readonly archive: string;
  readonly onProgress: (progress: UpdateProgress) => void;
}

export interface UpdaterParts {
  readonly workflow: readonly Step<Update>[];
  /** Whether quitting now would interrupt something. */
  readonly wouldInterrupt: () => Promise<boolean>;
  /** Quits the application. The last step of that calls `install`. */
  readonly quit: () => void;
  /** The arguments for the next start. */
  readonly startArguments: () => readonly string[];
}

interface Notes {
  /** The version that is ready to be installed. */
  readonly ready?: string;
  /** The version that the user has asked for. It is installed whatever the settings are. */
  readonly asked?: string;
  /**
   * The version that was installed last. If an older version reads this, the new one did not start, and
   * only the user may try it again.
   */
  readonly tried?: string;
  /** Why that version failed, until the user was told. */
  readonly failure?: Failure;
}

/** Gives the window time to announce the restart. */
const BEFORE_QUIT_MS = 1000;
/** Many times the size of a real download. */
const MAX_ARCHIVE_BYTES = 1024 ** 3;
const folder = join(application.userDataDir, 'updates');

export const checkUpdateSignature = ({ release, file }: Update): void =>
  checkSignature(release.version, file);

/** The download gets its name only when it is complete and its digest is correct. */
export async function downloadUpdate(
  { file, archive, onProgress }: Update,
  signal: AbortSignal,
): Promise<void> {
  const url = new URL(file.url, feedUrl('latest'));
  await mkdir(folder, { recursive: true });
  const checkSpace = await createDiskSpaceCheck(folder);
  checkSpace(file.size ?? 0);
  await download(url.href, archive, {
    signal,
    size: file.size,
    maxBytes: Math.min(file.size ?? MAX_ARCHIVE_BYTES, MAX_ARCHIVE_BYTES),
    digests: { sha512: Buffer.from(file.sha512, 'base64').toString('hex') },
    onProgress: ({ received, total = file.size ?? 0 }) => {
      checkSpace(Math.max(received, total));
      const percent = total > 0 ? Math.round((received / total) * 100) : 0;
      onProgress({ percent, transferred: received, total });
    },
  });
}

export async function prepareUpdate({ installer, archive, release: { version } }: Update): Promise<void> {
  try {
    await installer.prepare(archive, version);
  } catch (error) {
    // Errors of this computer, such as a full disk, may not happen again. Any other error means that the
    // archive is broken.
    const isTemporary = knownFailureOf(error) !== undefined || (error instanceof Error && 'syscall' in error);
    if (isTemporary) throw error;
    throw new FailureError('updateDoesNotRun', { version, detail: messageOf(error) }, { cause: error });
  } finally {
    await rm(archive, { force: true });
  }
}

/** Downloads and installs updates where the application can update itself. */
export class Updater {
  readonly #notes = new JsonFile<Notes>(join(folder, 'notes.json'), {
    parse: (read) => (typeof read === 'object' && read ? read : undefined),
    initial: () => ({}),
  });
  readonly #preparations = new SingleFlight<string, void>();
  #restartsForUpdate = false;

  constructor(
    private readonly installer: UpdateInstaller,
    private readonly parts: UpdaterParts,
  ) {}

  /**
   * Cleans up after earlier runs: confirms an update that has started, reports one that has not, and keeps
   * a version that is ready.
   */
  async finishEarlierUpdate(): Promise<void> {
    await this.installer.confirm();
    await rm(this.#archive, { force: true });
    const { ready, asked, tried, failure } = await this.#notes.read();
    const hasFailed = tried !== undefined && isNewer(tried, application.version);
    if (hasFailed && failure) this.#reportError(errorOf(failure));
    const isWaiting =
      ready && isNewer(ready, application.version) && (await this.installer.isPrepared(ready));
    const notes = { ...(isWaiting ? { ready, asked } : {}), ...(hasFailed ? { tried } : {}) };
    if (ready || tried) await this.#notes.update(() => notes);
    // Another run of the application, with other user data, may have prepared a newer version.
    await this.installer.clear((version) => isNewer(version, application.version) && version !== tried);
  }

  /** A check in the background. Reports an update to the window, but no failure. */
  async runAutoUpdateCheck(trigger: Trigger): Promise<void> {
    await this.#check(trigger).catch(() => {});
  }

  /** A check that the user started, with its result. */
  async checkForUser(): Promise<AppUpdateCheckResult> {
    const { version: currentVersion } = application;
    try {
      const { release, updateState } = await this.#check('user_initiated');
      const hasUpdate = updateState !== undefined;
      return {
        type: 'auto',
        hasUpdate,
        isUpToDate: !hasUpdate,
        currentVersion,
        latestVersion: release.version,
        ...(updateState && { updateState }),
      };
    } catch (error) {
      const { error: reason, failure } = refusalOf(error);
      return { type: 'auto', hasUpdate: false, isUpToDate: false, currentVersion, error: reason, failure };
    }
  }

  /** Downloads the newest version because the user asked for it. */
  startUpdate(): Promise<PlainResult> {
    this.#track('app_update_manual_download_started');
    return toPlainResult(async () => {
      sendToRenderer('UPDATE_DOWNLOADING', { percent: 0, transferred: 0, total: 100 });
      try {
        const release = await readFeed(this.#channel);
        if (!isNewer(release.version, application.version)) {
          throw new FailureError('updateNotFound', { version: application.version });
        }
        await this.#notes.update((notes) => ({ ...notes, asked: release.version }));
        await this.#downloadAndPrepare(release);
      } catch (error) {
        this.#reportError(error);
        throw error;
      }
    });
  }

  /** Installs a prepared update, as the last step of quitting. */
  async install(): Promise<void> {
    const { ready, asked } = await this.#notes.read();
    if (!ready || !(asked === ready || this.#isAutomatic(ready))) return;
    if (!(await this.installer.isPrepared(ready))) return;
    const restart = this.#restartsForUpdate ? this.parts.startArguments() : undefined;
    // Stored first, because this process may end before the result is known.
    const { failure } = new FailureError(this.installer.failureCode, { version: ready });
    await this.#notes.update(() => ({ tried: ready, failure }));
    try {
      await this.installer.install(ready, restart);
    } catch (error) {
      console.error(`[Updates] Version ${ready} could not be installed:`, error);
      const { failure: unknown } = new FailureError('updateDoesNotRun', {
        version: ready,
        detail: messageOf(error),
      });
      await this.#notes.update(() => ({ tried: ready, failure: knownFailureOf(error) ?? unknown }));
    }
  }

  /** Whether the settings let this version be installed unasked. They may have changed since it was prepared. */
  #isAutomatic(version: string): boolean {
    const { autoUpdatesEnabled = true } = userPreferencesService.getSnapshot();
    return autoUpdatesEnabled && (prerelease(version) === null || this.#channel === 'beta');
  }

  get #archive() {
    return join(folder, `update${this.installer.ending}`);
  }

  get #channel() {
    return userPreferencesService.getSnapshot().updateChannel ?? 'latest';
  }

  async #check(trigger: Trigger): Promise<{ readonly release: Release; readonly updateState?: UpdateState }> {
    this.#track('app_update_check_started', { check_type: 'auto', trigger });
    try {
      const release = await readFeed(this.#channel);
      const hasUpdate = isNewer(release.version, application.version);
      const common = { check_type: 'auto', trigger, latest_version: release.version };
      if (hasUpdate) {
        this.#track('app_update_available', { ...common, release_date: release.releaseDate });
        const updateState = await this.#decideState(release, trigger);
        this.#offer(release, updateState).catch((error) => this.#reportError(error));
        return { release, updateState };
      }
      this.#track('app_update_not_available', common);
      sendToRenderer('UPDATE_NOT_AVAILABLE');
      return { release };
    } catch (error) {
      console.warn('[Updates] Could not check for a new version:', messageOf(error));
      this.#track('app_update_check_failed', {
        check_type: 'auto',
        trigger,
        error_message: messageOf(error),
      });
      throw error;
    }
  }

  async #decideState({ version }: Release, trigger: Trigger): Promise<UpdateState> {
    const { autoUpdatesEnabled = true } = userPreferencesService.getSnapshot();
    const { ready, asked, tried } = await this.#notes.read();
    const isReady = ready === version && (await this.installer.isPrepared(version));
    if (isReady && asked === version) return 'ready';
    if (!autoUpdatesEnabled) return 'offered';
    // The version did not start on this computer, so only the user may try it again.
    if (tried === version) return trigger === 'user_initiated' ? 'offered' : 'left';
    return isReady ? 'ready' : 'downloading';
  }

  /** Downloads a newer version, or only announces it. */
  async #offer(release: Release, updateState: UpdateState): Promise<void> {
    if (updateState === 'left') return;
    if (updateState === 'offered') {
      const { tried } = await this.#notes.read();
      const hasFailedHere = tried === release.version;
      return sendToRenderer('UPDATE_AVAILABLE_MANUAL', { ...infoOf(release), hasFailedHere });
    }
    if (updateState === 'downloading') sendToRenderer('UPDATE_AVAILABLE');
    await this.#downloadAndPrepare(release);
  }

  /** Downloads and prepares a version. Simultaneous calls for one version share the work. */
  #downloadAndPrepare(release: Release): Promise<void> {
    return this.#preparations.run(release.version, async () => {
      const { version } = release;
      try {
        if (!(await this.installer.isPrepared(version))) await this.#download(release);
        await this.#notes.update(({ asked }) => ({ ready: version, asked }));
      } catch (error) {
        throw explainFullDisk(error);
      }
      await this.#installWhenIdle(version);
    });
  }

  async #download(release: Release): Promise<void> {
    const { version } = release;
    const file = release.files.find(({ url }) => url.endsWith(this.installer.ending));
    if (!file) throw new FailureError('updateWithoutFile', { version });
    const update: Update = {
      release,
      file,
      installer: this.installer,
      archive: this.#archive,
      onProgress: (progress) => sendToRenderer('UPDATE_DOWNLOADING', progress),
    };
    try {
      await this.installer.checkAccess();
      await this.#notes.update(({ asked }) => ({ asked }));
      await this.installer.clear((other) => other === version); // frees the disk space of other prepared versions
      await runSteps('Update', this.parts.workflow, { context: update });
    } catch (error) {
      if (failureOf(error).code === 'updateDoesNotRun') {
        await this.#notes.update(() => ({ tried: version }));
      }
      throw error;
    }
    this.#track('app_update_downloaded', { target_version: version });
  }

  /**
   * Restarts now if nothing would be interrupted; otherwise the update is installed when the application
   * next quits.
   */
  async #installWhenIdle(version: string): Promise<void> {
    const isLater = await this.parts.wouldInterrupt();
    sendToRenderer('UPDATE_DOWNLOADED', { version, installs: isLater ? 'later' : 'now' });
    if (isLater) return;
    setTimeout(async () => {
      if (application.isQuiting) return;
      if (await this.parts.wouldInterrupt()) {
        return sendToRenderer('UPDATE_DOWNLOADED', { version, installs: 'later' }); // a server or task has started in the last second
      }
      this.#track('app_update_installing', { target_version: version });
      this.#restartsForUpdate = true;
      this.parts.quit();
    }, BEFORE_QUIT_MS);
  }

  #reportError(error: unknown): void {
    console.error('[Updates]', messageOf(error));
    this.#track('app_update_error', { check_type: 'auto', error_message: messageOf(error) });
    sendToRenderer('UPDATE_ERROR', failureOf(error));
  }

  #track(event: string, properties: Readonly<Record<string, unknown>> = {}): void {
    const common = { current_version: application.version, update_channel: this.#channel };
    void analyticsService.track(event, { ...common, ...properties });
  }
}

/** The details of a version that the application can install by itself. */
const infoOf = ({ version, releaseDate }: Release): UpdateInfo => ({
  currentVersion: application.version,
  latestVersion: version,
  ...(releaseDate ? { releaseDate } : {}),
  platform: process.platform,
  detectedManager: 'direct',
  updateCommand: '',
  downloadUrl: new URL('updates', feedUrl('latest')).href,
});
