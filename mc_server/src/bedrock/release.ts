import { existsSync } from 'node:fs';
import { mkdir, readdir, rm } from 'node:fs/promises';
import { dirname, join, relative } from 'node:path';
import { throwIfAborted } from '#node/cancellation';
import { beginWithinBudget } from '#node/connection';
import { renameWhenFree } from '#node/safe-file';
import { stageOf } from '#shared/texts/stages';
import { extractZip, listFilesRecursive } from '../files';
import { hasBedrockProgram } from '../game';
import { fetchFile, type OnStage, reportProgress } from '../jars';
import type { BedrockRelease } from './links';

/** The files that a server takes from a release. Worlds, permissions and properties are the user's and stay. */
const BEDROCK_RELEASE_FILES = [
  'bedrock_server.exe',
  'bedrock_server',
  'definitions/',
  'config/',
  'bedrock_server_how_to.html',
  'release-notes.txt',
  'packetlimitconfig.json',
  'behavior_packs/',
  'resource_packs/',
  'world_templates/',
];

/** Settings that a release brings but the user may change, such as the rights of scripts in packs. */
const isSetting = (path: string) => /^(config[/\\]|packetlimitconfig\.json$)/.test(path);

const ARCHIVE = /^bedrock-server-([\d.]+|unknown)\.zip/;
const WORK_FOLDER = '__bedrock_temp_update_';
/** A folder inside the work folder for the files that an update replaces. */
const ASIDE = 'old';

/**
 * Installs a release into a server folder. Replaced files are kept until all new ones are in place, and are restored
 * after a failure.
 */
export async function downloadBedrockServer(
  serverDir: string,
  { url, version }: BedrockRelease,
  onStage: OnStage = () => {},
  signal?: AbortSignal,
): Promise<void> {
  const archive = join(serverDir, `bedrock-server-${version}.zip`);
  const work = join(serverDir, `${WORK_FOLDER}${version}_${Date.now()}`);
  const fresh = join(work, 'new');
  const aside = join(work, ASIDE);
  await endInterruptedUpdate(serverDir);
  try {
    const stage = stageOf('downloadingBedrock');
    onStage({ ...stage, progress: { percent: 0 } });
    const progress = reportProgress(stage, onStage);
    await beginWithinBudget((budget, begun) =>
      fetchFile(url, archive, {
        headers: { 'user-agent': 'Mozilla/5.0' }, // the vendor does not answer other clients
        isServerPart: true,
        signal: signal ? AbortSignal.any([signal, budget]) : budget,
        refusal: (status) => `HTTP ${status}`,
        onProgress(state) {
          if (state.received === 0) throw new Error('Downloaded Bedrock ZIP is empty');
          begun();
          progress(state);
        },
      }),
    );
    onStage(stageOf('extractingBedrock'));
    await extractZip(archive, fresh, { signal });
    if (!hasBedrockProgram(fresh)) throw new Error('The downloaded archive holds no Bedrock server');
    await mkdir(aside);
    await replaceReleaseFiles(serverDir, fresh, aside, signal);
    await renameWhenFree(aside, join(work, 'replaced')); // the update is complete, so nothing is restored from here on
  } finally {
    await endInterruptedUpdate(serverDir);
  }
}

/**
 * Moves the files of a release to their places and the replaced ones aside. After a failure none of the new files
 * remains.
 */
async function replaceReleaseFiles(
  serverDir: string,
  fresh: string,
  aside: string,
  signal?: AbortSignal,
): Promise<void> {
  const added: string[] = [];
  try {
    for (const entry of BEDROCK_RELEASE_FILES) {
      const path = join(fresh, entry);
      const files = entry.endsWith('/') ? await listFilesRecursive(path) : existsSync(path) ? [path] : [];
      for (const file of files) {
        throwIfAborted(signal);
        const name = relative(fresh, file);
        const place = join(serverDir, name);
        const isThere = existsSync(place);
        if (isThere && isSetting(name)) continue;
        if (isThere) await move(place, join(aside, name));
        else added.push(place);
        await move(file, place);
      }
    }
  } catch (error) {
    for (const place of added) await rm(place, { force: true }).catch(() => {});
    throw error;
  }
}

async function move(from: string, to: string): Promise<void> {
  await mkdir(dirname(to), { recursive: true });
  await renameWhenFree(from, to);
}

/** Moves all files of a folder into another one and overwrites those that exist there. */
async function moveBack(from: string, to: string): Promise<void> {
  for (const entry of await readdir(from, { withFileTypes: true })) {
    const [path, place] = [join(from, entry.name), join(to, entry.name)];
    if (entry.isDirectory()) await moveBack(path, place);
    else await move(path, place);
  }
}

/** Cleans up after an update. If the update failed or the service ended during it, the former server is restored. */
export async function endInterruptedUpdate(serverDir: string): Promise<void> {
  for (const name of await readdir(serverDir).catch(() => [])) {
    const path = join(serverDir, name);
    const aside = join(path, ASIDE);
    if (!name.startsWith(WORK_FOLDER) && !ARCHIVE.test(name)) continue;
    if (existsSync(aside)) await moveBack(aside, serverDir);
    await rm(path, { recursive: true, force: true }).catch(() => {});
  }
}
