import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, rename } from 'node:fs/promises';
import { dirname, join, relative } from 'node:path';
import type { OnStage } from '#shared/texts/stages';
import { FailureError } from '../failure';
import { runProgram } from '../processes';
import { renameWhenFree, replaceFile } from '../safe-file';
import { SingleFlight } from '../single-flight';
import { type JavaCurrentPointer, pointerFile, readCurrentPointer } from './managed-folder';
import type { JavaArchitecture } from './runtime';
import { withScratchFolder } from './scratch';
import { isInUse } from './unused';
import { withUpdateLock } from './update-lock';
import { fetchLatestTemurinRelease, installTemurinRelease, type TemurinRelease } from './vendor';

/** Major versions that the vendor does not offer for ARM processors. These systems also run those for Intel on ARM. */
const NOT_FOR_ARM: Partial<Record<NodeJS.Platform, readonly number[]>> = {
  darwin: [8, 16],
  win32: [8, 11, 16, 17],
};

/** Node for Intel processors also runs on ARM, and then only this variable of Windows names the real processor. */
const ownProcessor = (): string =>
  /^ARM/i.test(process.env.PROCESSOR_IDENTIFIER ?? '') ? 'arm64' : process.arch;

export const architectureFor = (
  major: number,
  platform: NodeJS.Platform = process.platform,
  processor = ownProcessor(),
): JavaArchitecture => (processor === 'arm64' && !NOT_FOR_ARM[platform]?.includes(major) ? 'aarch64' : 'x64');

/** Whether this is a Mac with an ARM processor and without Rosetta, which runs programs for Intel processors. */
export async function lacksRosetta(): Promise<boolean> {
  if (process.platform !== 'darwin' || process.arch !== 'arm64') return false;
  return (await runProgram('/usr/bin/arch', ['-x86_64', '/usr/bin/true'])).code !== 0;
}

async function checkRunsHere(major: number): Promise<void> {
  if (architectureFor(major) === 'x64' && (await lacksRosetta())) {
    throw new FailureError('rosettaMissing', { java: major });
  }
}

type PutInPlace = (runtime: string) => Promise<string>;

/**
 * Prepares a release in a temporary folder, calls `put` to move it into place, and returns the path of its
 * executable.
 */
function installAt(
  root: string,
  release: TemurinRelease,
  put: PutInPlace,
  onStage?: OnStage,
): Promise<string> {
  return withScratchFolder(root, async (scratch) => {
    const runtime = join(scratch, 'runtime');
    const javaPath = await installTemurinRelease(release, runtime, onStage);
    return join(await put(runtime), relative(runtime, javaPath));
  });
}

/** Installs a runtime beside the others and makes it the current one. Running programs keep the older one. */
const installBesideOthers =
  (root: string, { major, version, releaseName, checksum }: TemurinRelease): PutInPlace =>
  async (runtime) => {
    const directory = `jdk-${major}-quorl-${checksum.slice(0, 16)}-${randomUUID().slice(0, 8)}`;
    await renameWhenFree(runtime, join(root, directory));
    const pointer: JavaCurrentPointer = { directory, version, releaseName };
    await replaceFile(pointerFile(root, major), JSON.stringify(pointer));
    return join(root, directory);
  };

/** Installs a release as the current runtime of its major version. The caller must hold the update lock. */
export const installUpdate = (root: string, release: TemurinRelease): Promise<string> =>
  installAt(root, release, installBesideOthers(root, release));

/** Replaces an older runtime. Returns false when a program still runs from it. */
async function replaceFolder(folder: string, runtime: string): Promise<boolean> {
  const old = join(dirname(runtime), 'old');
  if (existsSync(folder)) {
    if (await isInUse(folder)) return false;
    try {
      await rename(folder, old);
    } catch {
      return false;
    }
  }
  try {
    await renameWhenFree(runtime, folder);
    return true;
  } catch (error) {
    await renameWhenFree(old, folder).catch(() => {});
    throw error;
  }
}

const installs = new SingleFlight<string, string>();

/**
 * Installs the newest release of a major version as `jdk-<major>`, replaces an older one, and returns the path of its
 * executable. Parallel calls share one installation.
 */
export async function installJava(root: string, major: number, onStage?: OnStage): Promise<string> {
  if (!Number.isInteger(major)) throw new Error('Unsupported Java release');
  return installs.run(join(root, String(major)), async () => {
    await checkRunsHere(major);
    await mkdir(root, { recursive: true });
    return withUpdateLock(root, major, async () => {
      const release = await fetchLatestTemurinRelease(major, architectureFor(major));
      const folder = join(root, `jdk-${major}`);
      const put: PutInPlace = async (runtime) => {
        // While the current runtime is an update, only another update can replace it.
        const isReplaced = !(await readCurrentPointer(root, major)) && (await replaceFolder(folder, runtime));
        return isReplaced ? folder : installBesideOthers(root, release)(runtime);
      };
      return installAt(root, release, put, onStage);
    });
  });
}
