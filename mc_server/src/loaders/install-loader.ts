/*
 * Installs Fabric, Quilt, Forge or NeoForge together with its server into a folder. The entry
 * point makes a staging folder, settles which Java to use and hands over to the function of the
 * loader, which chooses versions, downloads and, except for Fabric, runs an installer program.
 * After a success, leftovers of a former loader are removed and the new one is noted. Errors
 * thrown on the way become a failed result, and the staging folder is removed in either case.
 */
import { existsSync } from 'node:fs';
import { mkdir, readdir, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { abortable, throwIfAborted } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { copyTree } from '#node/folders/copy';
import { HttpError, requestText } from '#node/http';
import { noteLoader } from '#node/installed-loader';
import { makeFolder } from '#node/paths';
import { reliableRetry } from '#node/retry';
import { renameWhenFree } from '#node/safe-file';
import { services } from '#node/services';
import { stageOf } from '#shared/texts/stages';
import type { PrepareRequest } from '#shared/types/prepare-request';
import { config } from '../configuration';
import { addLine } from '../console';
import { recordFileWrite } from '../files';
import {
  downloadServerJar,
  downloadWithProgress,
  forgetInstalledJars,
  type OnStage,
  resolveVanillaServerUrl,
} from '../jars';
import { javaAtLeast, managedJavaUpdater } from '../java';
import { runInstaller } from './installer-process';
import { hasLauncherScript, manageStartScripts } from './start-scripts';
import {
  addressOf,
  checkVersion,
  fetchLoaderVersion,
  fetchNewestVersion,
  fullInstallerVersion,
  installersOf,
} from './versions';

interface LoaderInstallation {
  readonly loader: string;
  readonly minecraftVersion: string;
  readonly destDir: string;
  readonly javaPath: string;
  readonly loaderVersion?: string;
  readonly installerVersion?: string;
  readonly onProgress?: OnStage;
  readonly signal?: AbortSignal;
}

interface ChosenLoader {
  readonly loaderVersion: string;
  /** The file name of the download. */
  readonly filename: string;
}

/**
 * `cause` keeps the original error, from which a caller can derive a known failure; `message` is
 * its text.
 */
type InstallResult =
  | { readonly success: true; readonly message: string; readonly chosen: ChosenLoader }
  | { readonly success: false; readonly message: string; readonly cause: unknown };

/**
 * The installation as the loader functions receive it: `onProgress` is filled in, and `javaPath`
 * is the one that the Java updater returned.
 */
interface Work extends LoaderInstallation {
  readonly onProgress: OnStage;
  /** A temporary folder of this installation. */
  readonly staging: string;
}

/** Installation functions by loader; each returns the chosen versions. */
const INSTALLATIONS: Readonly<Record<string, (work: Work) => Promise<InstallResult>>> = {
  fabric: installFabric,
  quilt: installQuilt,
  forge: (work) => installForge(work, 'forge'),
  neoforge: (work) => installForge(work, 'neoforge'),
};

/** Installs a loader with its server into a folder. Failures are returned, not thrown. */
export async function installLoader(installation: LoaderInstallation): Promise<InstallResult> {
  const { loader, destDir, onProgress = () => {} } = installation;
  // The name is fixed so that the next run finds what a killed one left. Two installations into
  // the same folder must therefore not overlap, or the second would delete the files of the first.
  const staging = join(destDir, '.orvane-setup-staging');
  try {
    const install = INSTALLATIONS[loader];
    if (!install) throw new Error(`Unsupported loader: ${loader}`);
    await rm(staging, { recursive: true, force: true }); // left behind by a killed service
    await makeFolder(staging);
    const { javaPath } = await managedJavaUpdater.ensureLatest(installation.javaPath, onProgress);
    // The Java update takes no signal, so a cancellation during it is noticed here.
    throwIfAborted(installation.signal);
    const installed = await install({ ...installation, javaPath, onProgress, staging });
    // Runs inside the `try`, so a failure to note the loader also turns the installation into a
    // failed result.
    if (installed.success) await finishInstallation(installation, installed.chosen);
    return installed;
  } catch (error) {
    console.error('[installLoader] failed:', error);
    return { success: false, message: messageOf(error), cause: error };
  } finally {
    // An error while cleaning up is swallowed, because it would otherwise replace the result that
    // is being returned.
    await rm(staging, { recursive: true, force: true, maxRetries: 5 }).catch(() => {});
  }
}

/** Removes the programs of a former loader, which a start would prefer, and notes the new one. */
async function finishInstallation(
  { loader, loaderVersion, minecraftVersion, destDir }: LoaderInstallation,
  chosen: ChosenLoader,
): Promise<void> {
  await rm(join(destDir, 'fabric-server-launch.jar'), { force: true });
  // Quilt's launcher was copied here a moment ago by `installQuilt`, so it must stay for that
  // loader.
  if (loader !== 'quilt') await rm(join(destDir, 'quilt-server-launch.jar'), { force: true });
  // The requested version may be shorter than the chosen one: for Forge, "10.13.4.1614" becomes
  // "1.7.10-10.13.4.1614-1.7.10". Both are noted; the requested one may be undefined.
  const loaderVersions = [chosen.loaderVersion, loaderVersion];
  await noteLoader(destDir, { loader, loaderVersions, minecraftVersion });
}

/** Runs `installLoader` for this service's folder with the versions in the request. */
export function installRequestedLoader(
  loader: string,
  request: PrepareRequest,
  onProgress: OnStage,
  signal: AbortSignal,
): Promise<InstallResult> {
  const { serverDir: destDir, javaPath } = config();
  const { minecraftVersion = '', loaderVersion, installerVersion } = request;
  const versions = { minecraftVersion, loaderVersion, installerVersion };
  return installLoader({
    ...versions,
    loader,
    destDir,
    javaPath: request.javaPath || javaPath,
    onProgress,
    signal,
  });
}

/** The digest that a repository publishes beside a file. Some files have none. */
async function publishedDigest(url: string, signal?: AbortSignal): Promise<string | undefined> {
  // A 404 becomes an ordinary answer, so it is not retried as a failure. Other errors are thrown
  // on to `reliableRetry`.
  const ask = async () => {
    try {
      return await requestText(`${url}.sha1`, { signal });
    } catch (error) {
      if (error instanceof HttpError && error.status === 404) return '';
      throw error;
    }
  };
  // Takes 40 hexadecimal digits at the start of the text and ignores what follows them, such as a
  // file name. Any other text gives undefined, and the download then has no digest to compare
  // with.
  return /^[\da-f]{40}\b/i.exec((await reliableRetry(ask, { signal })).trim())?.[0];
}

/**
 * Downloads an installer into the staging folder and returns its path, so the jar disappears with
 * that folder. The digest is fetched first, because the download checks the file against it.
 */
async function fetchInstaller(
  folder: string,
  version: string,
  filename: string,
  loader: string,
  { staging, onProgress, signal }: Work,
): Promise<string> {
  const url = addressOf(folder, version, filename);
  const file = join(staging, filename);
  const digests = { sha1: await publishedDigest(url, signal) };
  await downloadWithProgress(url, file, stageOf('downloadingInstaller', { loader }), onProgress, {
    digests,
    isServerPart: true,
    signal,
  });
  return file;
}

/** Installers download a whole server and its libraries, also on slow connections. */
const LONGEST_MS = 45 * 60_000;
const KEPT_LINES = 8;

/** Returns the last lines of the installer's output, which say more than its exit code. */
async function runJava(name: string, args: readonly string[], cwd: string, work: Work): Promise<string> {
  const lines: string[] = [];
  const code = await runInstaller(work.javaPath, ['-jar', ...args], {
    cwd,
    timeoutMs: LONGEST_MS,
    signal: work.signal,
    // Each line reaches the console, but blank ones are left out of the kept tail. A call adds at
    // most one line, so one `shift` is enough to stay within the limit.
    onLine(line, stream) {
      addLine(line, stream);
      if (line.trim() !== '') lines.push(line);
      if (lines.length > KEPT_LINES) lines.shift();
    },
  });
  const lastLines = lines.length > 0 ? `: ${lines.join(' | ')}` : '';
  // The code is null when a signal ended the process, and that counts as a failure too.
  if (code !== 0) throw new Error(`${name} installer exited with code ${code}${lastLines}`);
  return lastLines;
}

const SERVER_JAR = 'server.jar';

/** The installers of Forge and NeoForge work alike. */
async function installForge(work: Work, loader: 'forge' | 'neoforge'): Promise<InstallResult> {
  const { minecraftVersion, destDir, onProgress, signal } = work;
  // A given version is completed to the form used in the repository; without one, the newest for
  // this game is looked up. An empty string counts as not given.
  const version = work.loaderVersion
    ? await fullInstallerVersion(loader, minecraftVersion, work.loaderVersion, signal)
    : await fetchLoaderVersion(loader, minecraftVersion, signal);
  if (!version) throw new Error(`${loader} installer version required and could not be inferred`);
  const repository = installersOf(loader, minecraftVersion);
  // The prefix comes from the repository, not from the loader's name, because they can differ:
  // NeoForge for 1.20.1 has the file "forge-1.20.1-47.1.106-installer.jar". The version becomes
  // part of a local path as well, so it is checked first.
  const filename = `${basename(repository)}-${checkVersion(version)}-installer.jar`;
  const installer = await fetchInstaller(repository, version, filename, loader, work);
  onProgress(stageOf('runningLoaderInstaller', { loader }));
  // The installer works directly in the server folder, unlike Quilt's, which gets a folder in
  // staging.
  await runJava(loader, [installer, '--installServer'], destDir, work);
  const isStartedByScript = await manageStartScripts(destDir, version);
  // With a start script, a `server.jar` in the folder is stale and is removed. Without one, the
  // installer's own jar has to take that name.
  if (isStartedByScript)
    await rm(join(destDir, SERVER_JAR), { force: true }); // of an earlier version of the game
  else await renameServerJar(destDir, version);
  return { success: true, message: 'Installer run completed', chosen: { loaderVersion: version, filename } };
}

/** Old versions of Forge create a jar with a name of their own and no start script. */
async function renameServerJar(folder: string, version: string): Promise<void> {
  if (await hasLauncherScript(folder)) return;
  // The prefix includes the version, so jars of other Forge versions are passed over. For version
  // "1.7.10-10.13.4.1614-1.7.10", a jar "forge-1.7.10-10.13.4.1614-1.7.10-universal.jar" would
  // become `server.jar`. If nothing matches, the folder stays as it is.
  const jars = (await readdir(folder)).filter((name) => name.startsWith(`forge-${version}`));
  const jar = jars.find((name) => name.endsWith('.jar') && !name.includes('installer'));
  if (jar) await renameWhenFree(join(folder, jar), join(folder, SERVER_JAR));
}

/**
 * Fabric needs no installer program: its service delivers a ready server jar for a combination of
 * game, loader and installer version. If the request names both the loader and the installer, no
 * version is looked up.
 */
async function installFabric(work: Work): Promise<InstallResult> {
  const { minecraftVersion, destDir, onProgress, signal } = work;
  const loader = work.loaderVersion || (await fetchLoaderVersion('fabric', minecraftVersion, signal));
  if (!loader) throw new Error(`Fabric loader version required for MC ${minecraftVersion}`);
  const meta = `${services().fabricMeta}/v2/versions`;
  const installer =
    work.installerVersion || (await fetchNewestVersion('fabric', `${meta}/installer`, signal));
  if (!installer) throw new Error(`Fabric installer version required for MC ${minecraftVersion}`);
  // The order matters, because the three versions become consecutive parts of the address: game,
  // loader, installer.
  const versions = [minecraftVersion, loader, installer].map(checkVersion);
  const url = `${addressOf(`${meta}/loader`, ...versions)}/server/jar`;
  const stage = stageOf('downloadingLoaderServer', { loader: 'Fabric' });
  const options = { isServerPart: true, signal };
  await downloadWithProgress(url, join(destDir, 'server.jar'), stage, onProgress, options);
  await recordFileWrite({ relPath: 'server.jar' });
  await forgetInstalledJars(['server.jar']); // the old record would mark the new jar as the user's
  const chosen = { loaderVersion: loader, filename: 'server.jar' };
  return { success: true, message: 'Fabric server jar installed', chosen };
}

/** The oldest Java that runs the installer, independent of the game's Java. */
const QUILT_INSTALLER_JAVA = 17;

/**
 * Builds the whole server in staging and copies it to the server folder as the last step, so a
 * failed installer or download leaves that folder without a half-made server.
 */
async function installQuilt(work: Work): Promise<InstallResult> {
  const { minecraftVersion, destDir, staging, onProgress, signal } = work;
  const loader = work.loaderVersion || (await fetchLoaderVersion('quilt', minecraftVersion, signal));
  const { quiltMeta, quiltMaven } = services();
  const installer =
    work.installerVersion ||
    (await fetchNewestVersion('quilt', `${quiltMeta}/v3/versions/installer`, signal));
  if (!loader || !installer) {
    throw new Error(`Quilt loader/installer version required for MC ${minecraftVersion}`);
  }
  const [game, loaderVersion] = [minecraftVersion, loader].map(checkVersion) as [string, string];
  const filename = `quilt-installer-${checkVersion(installer)}.jar`;
  const repository = `${quiltMaven}/repository/release/org/quiltmc/quilt-installer`;
  const jar = await fetchInstaller(repository, installer, filename, 'Quilt', work);
  onProgress(stageOf('runningLoaderInstaller', { loader: 'Quilt' }));
  // A folder of its own, because the installer creates a folder "server", which may also be the name of a world.
  const place = join(staging, 'quilt');
  // Not recursive, which works because the staging folder exists and was emptied at the beginning.
  await mkdir(place);
  // `javaAtLeast` takes no signal, so `abortable` ends the wait on a cancellation. The Java found
  // here is used for the installer alone.
  const javaPath = await abortable(javaAtLeast(QUILT_INSTALLER_JAVA, work.javaPath, onProgress), signal);
  const lastLines = await runJava('Quilt', [jar, 'install', 'server', game, loaderVersion], place, {
    ...work,
    javaPath,
  });
  const made = join(place, 'server');
  // The launcher may be in the subfolder "server" or directly in the working directory, so both
  // are searched. Its presence is the proof of success, and the installer's last lines explain its
  // absence.
  const hasLauncher = [made, place].some((folder) => existsSync(join(folder, 'quilt-server-launch.jar')));
  // The installer's exit code is always 0.
  if (!hasLauncher) throw new Error(`Quilt installer left no server behind${lastLines}`);
  const folder = existsSync(made) ? made : place;
  // Downloaded here, because the installer would not report a failed download of the game.
  const source = await resolveVanillaServerUrl(game, signal);
  // Goes beside the launcher while both are still in staging; an error here is thrown before
  // anything is copied.
  await downloadServerJar({ ...source, serverType: 'vanilla', version: game }, folder, onProgress, signal);
  await copyTree(folder, destDir, { signal });
  return {
    success: true,
    message: 'Quilt server installed successfully',
    chosen: { loaderVersion, filename },
  };
}
