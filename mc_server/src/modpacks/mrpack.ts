import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { entryPath } from '#node/archive';
import { throwIfAborted } from '#node/cancellation';
import { codeOf, messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { moveInto } from '#node/folders/move-into';
import { createLimiter } from '#node/limiter';
import { downloadPackFile } from '#node/pack-download';
import { stageOf } from '#shared/texts/stages';
import { extractZip } from '../files';
import type { OnStage } from '../jars';
import { findSingleFolderRoot } from './folders';
import { readPackDescription } from './pack-description';

/** External data, so any field may be missing. */
interface PackFile {
  readonly path?: string;
  readonly downloads?: readonly string[];
  readonly hashes?: { readonly sha512?: string; readonly sha1?: string };
  readonly env?: { readonly server?: string };
}

/** Folders copied over a pack's files on a server; later ones replace files of earlier ones. */
const OVERRIDES = ['overrides', 'server-overrides'];

/** Most files are small, so that one at a time would mostly wait for responses. */
const FILES_AT_ONCE = 16;

/** The versions of game and loader that a pack was made with, by names such as "fabric-loader". */
export type PackDependencies = Readonly<Record<string, unknown>>;

/**
 * Installs the server files of an unpacked Modrinth pack and returns the pack's dependencies. `onFile` is called with
 * the name of each file.
 */
export async function installMrpack(
  extractedDir: string,
  targetDir: string,
  onFile: (name: string) => void = () => {},
  signal?: AbortSignal,
): Promise<PackDependencies> {
  const { files = [], dependencies } = (await readPackDescription(extractedDir, 'modrinth.index.json')) as {
    readonly files?: readonly PackFile[];
    readonly dependencies?: PackDependencies | null;
  };
  if (!Array.isArray(files) || !files.every((file) => Object(file) === file))
    throw new FailureError('packDamaged');
  const serverFiles = files
    .filter(({ env }) => env?.server !== 'unsupported')
    .map((file) => ({ ...file, path: entryPath(String(file.path ?? '')) }));
  await mkdir(targetDir, { recursive: true });
  const failed = new AbortController();
  const signals = AbortSignal.any([failed.signal, ...(signal ? [signal] : [])]);
  const limit = createLimiter(FILES_AT_ONCE);
  await Promise.allSettled(
    serverFiles.map((file) =>
      limit(async () => {
        throwIfAborted(signals);
        onFile(basename(file.path));
        await fetchPackFile(file, join(targetDir, file.path), signals);
      }).catch((error) => {
        failed.abort(error); // a failed file makes the pack useless, so the other downloads end
        throw error;
      }),
    ),
  );
  throwIfAborted(signal);
  if (failed.signal.aborted) throw failed.signal.reason;
  for (const name of OVERRIDES) {
    const overrides = join(extractedDir, name);
    if (existsSync(overrides)) await moveInto(overrides, targetDir, () => false);
  }
  return dependencies ?? {};
}

const FULL = new Set(['ENOSPC', 'EDQUOT', 'EROFS']);

async function fetchPackFile(
  { downloads = [], hashes = {} }: PackFile,
  path: string,
  signal: AbortSignal | undefined,
): Promise<void> {
  const digests = hashes.sha512 ? { sha512: hashes.sha512 } : { sha1: hashes.sha1 };
  let failure: unknown;
  for (const url of downloads) {
    try {
      await downloadPackFile(url, path, { digests, signal });
      return;
    } catch (error) {
      throwIfAborted(signal);
      // Another address does not help when the disk is full.
      if (FULL.has(codeOf(error) ?? '')) {
        throw new Error(`Failed to download ${basename(path)}: ${messageOf(error)}`, { cause: error });
      }
      failure = error;
    }
  }
  if (failure instanceof FailureError) throw failure;
  throw new Error(`Failed to download ${basename(path)} from any URL`, { cause: failure });
}

export async function extractAndInstallMrpack(
  packPath: string,
  stagingRoot: string,
  targetDir: string,
  onStage: OnStage,
  signal?: AbortSignal,
): Promise<PackDependencies> {
  const extracted = join(stagingRoot, 'mrpack-extracted');
  onStage(stageOf('extractingMrpackFile'));
  await extractZip(packPath, extracted, { stripRedundantTopLevel: false, signal });
  onStage(stageOf('downloadingFromModrinth'));
  const root = await findSingleFolderRoot(extracted);
  return installMrpack(root, targetDir, (name) => onStage(stageOf('downloadingMods', { name })), signal);
}
