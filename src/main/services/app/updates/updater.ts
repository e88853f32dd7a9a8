import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { gt as isNewer } from 'semver';
import { download } from '#node/download';
import { messageOf } from '#node/errors';
import { errorOf, FailureError, failureOf, knownFailureOf, plainAnswer, refusalOf } from '#node/failure';
import { JsonFile } from '#node/json-file';
import { SingleFlight } from '#node/single-flight';
import { type Step, walk } from '#node/steps';
import type { Failure } from '#shared/texts/failures';
import type {
  AppUpdateCheckResult,
  UpdateCourse,
  UpdateInfo,
  UpdateProgress,
} from '#shared/types/contract/app/updates';
import type { PlainResult } from '#shared/types/result';
import { application } from '../../../application';
import { analyticsService } from '../analytics';
import { sendToRenderer } from '../broadcast';
import { userPreferencesService } from '../preferences';
import { diskRoomAt, namingFullDisk } from './disk-room';
import { checkSignature, feedUrl, type Release, type ReleaseFile, readFeed } from './feed';
import type { Renewal } from './renewal';

export type Trigger = 'startup' | 'interval' | 'user_initiated';

/** A newer version on its way to this computer. */
export interface Update {
  readonly release: Release;
  readonly file: ReleaseFile;
  readonly renewal: Renewal;
  /** Where it is downloaded to. */
  readonly archive: string;
  readonly onProgress: (progress: UpdateProgress) => void;
}

export interface UpdaterParts {
  readonly road: readonly Step<Update>[];
  /** Whether closing the application now would break something off. */
  readonly isInTheWay: () => Promise<boolean>;
  /** Closes the application. Its last step calls `install`. */
  readonly quit: () => void;
  /** How the next version is to be started. */
  readonly startArguments: () => readonly string[];
}

interface Notes {
  /** Lies ready to be installed. */
  readonly ready?: string;
  /** Does not run here, if an older one reads this. Only the user may have it tried again. */
  readonly tried?: string;
  /** What went wrong with it, until the user was told. */
  readonly failure?: Failure;
}

/** Long enough for the window to say what happens. */
const BEFORE_QUIT_MS = 1000;
/** Many times what the application has ever had. */
const LARGEST_ARCHIVE = 1024 ** 3;
const folder = join(application.userDataDir, 'updates');

export const checkOrigin = ({ release, file }: Update): void => checkSignature(release.version, file);

/** Only a whole and right file gets its name. */
export async function downloadUpdate(
  { file, archive, onProgress }: Update,
  signal: AbortSignal,
): Promise<void> {
  const url = new URL(file.url, feedUrl('latest'));
  await mkdir(folder, { recursive: true });
  const checkRoom = await diskRoomAt(folder);
  checkRoom(file.size ?? 0);
  await download(url.href, archive, {
    signal,
    size: file.size,
    maxBytes: Math.min(file.size ?? LARGEST_ARCHIVE, LARGEST_ARCHIVE),
    digests: { sha512: Buffer.from(file.sha512, 'base64').toString('hex') },
    onProgress: ({ received, total = file.size ?? 0 }) => {
      checkRoom(Math.max(received, total));
      const percent = total > 0 ? Math.round((received / total) * 100) : 0;
      onProgress({ percent, transferred: received, total });
    },
  });
}

export async function prepareUpdate({ renewal, archive, release: { version } }: Update): Promise<void> {
  try {
    await renewal.prepare(archive, version);
  } catch (error) {
    // What this computer refuses may work another time. All else is the fault of the archive, and stays.
    const isPassing = knownFailureOf(error) !== undefined || (error instanceof Error && 'syscall' in error);
    if (isPassing) throw error;
    throw new FailureError('updateDoesNotRun', { version, detail: messageOf(error) }, { cause: error });
  } finally {
    await rm(archive, { force: true });
  }
}

/** Renews an installation that can renew itself. */
export class Updater {
  readonly #notes = new JsonFile<Notes>(join(folder, 'notes.json'), {
    parse: (read) => (typeof read === 'object' && read ? read : undefined),
    initial: () => ({}),
  });
  readonly #preparations = new SingleFlight<string, void>();
  #isClosingForIt = false;

  constructor(
    private readonly renewal: Renewal,
    private readonly parts: UpdaterParts,
  ) {}

  /** What an earlier run has left: a version that waits to be installed, one that did not start, or the one before this. */
  async takeUp(): Promise<void> {
    await this.renewal.confirm();
    await rm(this.#archive, { force: true });
    const { ready, tried, failure } = await this.#notes.read();
    const hasFailed = tried !== undefined && isNewer(tried, application.version);
    if (hasFailed && failure) this.#tellError(errorOf(failure));
    const isWaiting = ready && isNewer(ready, application.version) && (await this.renewal.isPrepared(ready));
    // Another run of the application, with other user data, may have laid a newer one ready.
    await this.renewal.clear((version) => isNewer(version, application.version) && version !== tried);
    const notes = { ...(isWaiting ? { ready } : {}), ...(hasFailed ? { tried } : {}) };
    if (ready || tried) await this.#notes.update(() => notes);
  }

  /** A check that nobody waits for. The window hears of what it finds, and nothing when there is no connection. */
  async runAutoUpdateCheck(trigger: Trigger): Promise<void> {
    await this.#check(trigger).catch(() => {});
  }

  /** A check whose outcome the user reads. */
  async checkForUser(): Promise<AppUpdateCheckResult> {
    const { version: currentVersion } = application;
    try {
      const { release, course } = await this.#check('user_initiated');
      const hasUpdate = course !== undefined;
      return {
        type: 'auto',
        hasUpdate,
        isUpToDate: !hasUpdate,
        currentVersion,
        latestVersion: release.version,
        ...(course && { course }),
      };
    } catch (error) {
      const { error: reason, failure } = refusalOf(error);
      return { type: 'auto', hasUpdate: false, isUpToDate: false, currentVersion, error: reason, failure };
    }
  }

  /** Downloads the newest version, as the user wishes. */
  startUpdate(): Promise<PlainResult> {
    this.#track('app_update_manual_download_started');
    return plainAnswer(async () => {
      sendToRenderer('UPDATE_DOWNLOADING', { percent: 0, transferred: 0, total: 100 });
      try {
        const release = await readFeed(this.#channel);
        if (!isNewer(release.version, application.version)) {
          throw new FailureError('updateNotFound', { version: application.version });
        }
        await this.#bring(release);
      } catch (error) {
        this.#tellError(error);
        throw error;
      }
    });
  }

  /** The last step of closing the application. */
  async install(): Promise<void> {
    const { ready } = await this.#notes.read();
    if (!ready || !(await this.renewal.isPrepared(ready))) return;
    const restart = this.#isClosingForIt ? this.parts.startArguments() : undefined;
    // Noted first: this process may not live to see how it goes.
    const { failure } = new FailureError('updateEndedAtStart', { version: ready });
    await this.#notes.update(() => ({ tried: ready, failure }));
    try {
      await this.renewal.install(ready, restart);
    } catch (error) {
      console.error(`[Updates] Version ${ready} was not installed:`, error);
      const { failure: unknown } = new FailureError('updateDoesNotRun', {
        version: ready,
        detail: messageOf(error),
      });
      await this.#notes.update(() => ({ tried: ready, failure: knownFailureOf(error) ?? unknown }));
    }
  }

  get #archive() {
    return join(folder, `update${this.renewal.ending}`);
  }

  get #channel() {
    return userPreferencesService.getSnapshot().updateChannel ?? 'latest';
  }

  async #check(trigger: Trigger): Promise<{ readonly release: Release; readonly course?: UpdateCourse }> {
    this.#track('app_update_check_started', { check_type: 'auto', trigger });
    try {
      const release = await readFeed(this.#channel);
      const hasUpdate = isNewer(release.version, application.version);
      const about = { check_type: 'auto', trigger, latest_version: release.version };
      if (hasUpdate) {
        this.#track('app_update_available', { ...about, release_date: release.releaseDate });
        const course = await this.#courseOf(release, trigger);
        this.#offer(release, course).catch((error) => this.#tellError(error));
        return { release, course };
      }
      this.#track('app_update_not_available', about);
      sendToRenderer('UPDATE_NOT_AVAILABLE');
      return { release };
    } catch (error) {
      console.warn('[Updates] Whether there is a new version is not known:', messageOf(error));
      this.#track('app_update_check_failed', {
        check_type: 'auto',
        trigger,
        error_message: messageOf(error),
      });
      throw error;
    }
  }

  async #courseOf({ version }: Release, trigger: Trigger): Promise<UpdateCourse> {
    const { autoUpdatesEnabled = true } = userPreferencesService.getSnapshot();
    const { ready, tried } = await this.#notes.read();
    if (!autoUpdatesEnabled) return 'offered';
    // It did not start here, and another try is the user's choice.
    if (tried === version) return trigger === 'user_initiated' ? 'offered' : 'left';
    return ready === version && (await this.renewal.isPrepared(version)) ? 'ready' : 'downloading';
  }

  /** Brings a newer version by itself, or tells the user of it. */
  async #offer(release: Release, course: UpdateCourse): Promise<void> {
    if (course === 'left') return;
    if (course === 'offered') {
      const { tried } = await this.#notes.read();
      const hasFailedHere = tried === release.version;
      return sendToRenderer('UPDATE_AVAILABLE_MANUAL', { ...infoOf(release), hasFailedHere });
    }
    if (course === 'downloading') sendToRenderer('UPDATE_AVAILABLE');
    await this.#bring(release);
  }

  /** Whoever asks for a version that is on its way shares it. */
  #bring(release: Release): Promise<void> {
    return this.#preparations.run(release.version, async () => {
      const { version } = release;
      try {
        if (!(await this.renewal.isPrepared(version))) await this.#fetch(release);
        await this.#notes.update(() => ({ ready: version }));
      } catch (error) {
        throw namingFullDisk(error);
      }
      await this.#installAtRightMoment(version);
    });
  }

  async #fetch(release: Release): Promise<void> {
    const { version } = release;
    const file = release.files.find(({ url }) => url.endsWith(this.renewal.ending));
    if (!file) throw new FailureError('updateWithoutFile', { version });
    const update: Update = {
      release,
      file,
      renewal: this.renewal,
      archive: this.#archive,
      onProgress: (progress) => sendToRenderer('UPDATE_DOWNLOADING', progress),
    };
    try {
      await this.#notes.update(() => ({}));
      await this.renewal.clear((other) => other === version); // what lay ready makes room
      await walk('Update', this.parts.road, { on: update });
    } catch (error) {
      if (failureOf(error).code === 'updateDoesNotRun') {
        await this.#notes.update(() => ({ tried: version }));
      }
      throw error;
    }
    this.#track('app_update_downloaded', { target_version: version });
  }

  /** At once when nothing is broken off by it, else when the application is next closed. */
  async #installAtRightMoment(version: string): Promise<void> {
    const isLater = await this.parts.isInTheWay();
    sendToRenderer('UPDATE_DOWNLOADED', { version, installs: isLater ? 'later' : 'now' });
    if (isLater) return;
    setTimeout(async () => {
      if (application.isQuiting) return;
      if (await this.parts.isInTheWay()) {
        return sendToRenderer('UPDATE_DOWNLOADED', { version, installs: 'later' }); // begun in this second
      }
      this.#track('app_update_installing', { target_version: version });
      this.#isClosingForIt = true;
      this.parts.quit();
    }, BEFORE_QUIT_MS);
  }

  #tellError(error: unknown): void {
    console.error('[Updates]', messageOf(error));
    this.#track('app_update_error', { check_type: 'auto', error_message: messageOf(error) });
    sendToRenderer('UPDATE_ERROR', failureOf(error));
  }

  #track(event: string, properties: Readonly<Record<string, unknown>> = {}): void {
    const about = { current_version: application.version, update_channel: this.#channel };
    void analyticsService.track(event, { ...about, ...properties });
  }
}

/** For a version that the application brings as soon as the user wants it. */
const infoOf = ({ version, releaseDate }: Release): UpdateInfo => ({
  currentVersion: application.version,
  latestVersion: version,
  ...(releaseDate ? { releaseDate } : {}),
  platform: process.platform,
  detectedManager: 'direct',
  updateCommand: '',
  downloadUrl: new URL('updates', feedUrl('latest')).href,
});
