import { existsSync } from 'node:fs';
import { mkdir, readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { entryPath } from '#node/archive';
import { reliableRetry } from '#node/retry';
import { extractZip } from '../files';
import { downloadFileStreaming, type OnStage } from '../jars';
import { moveInto } from './folders';

/** Comes from outside. */
interface PackFile {
  readonly path?: string;
  readonly downloads?: readonly string[];
  readonly hashes?: { readonly sha512?: string; readonly sha1?: string };
  readonly env?: { readonly server?: string };
}

/** What lies over the files of a pack on a server, the later over the earlier. */
const OVERRIDES = ['overrides', 'server-overrides'];

/** Puts an unpacked Modrinth pack into a folder, as far as it is for servers. `onFile` hears the name of each file. */
export async function installMrpack(
  extractedDir: string,
  targetDir: string,
  onFile: (name: string) => void = () => {},
  signal?: AbortSignal,
): Promise<void> {
  const text = await readFile(join(extractedDir, 'modrinth.index.json'), 'utf8');
  const { files = [] } = JSON.parse(text) as { readonly files?: readonly PackFile[] };
  const wanted = files
    .filter(({ env }) => env?.server !== 'unsupported')
    .map((file) => ({ ...file, path: entryPath(String(file.path ?? '')) }));
  await mkdir(targetDir, { recursive: true });
  for (const file of wanted) {
    onFile(basename(file.path));
    await fetchPackFile(file, join(targetDir, file.path), signal);
  }
  for (const name of OVERRIDES) {
    const overrides = join(extractedDir, name);
    if (existsSync(overrides)) await moveInto(overrides, targetDir, () => false);
  }
}

async function fetchPackFile(
  { downloads = [], hashes = {} }: PackFile,
  path: string,
  signal: AbortSignal | undefined,
): Promise<void> {
  const digests = hashes.sha512 ? { sha512: hashes.sha512 } : { sha1: hashes.sha1 };
  const tryAll = async () => {
    let failure: unknown;
    for (const url of downloads) {
      try {
        return await downloadFileStreaming(url, path, { digests, signal });
      } catch (error) {
        failure = error;
      }
    }
    throw new Error(`Failed to download ${basename(path)} from any URL`, { cause: failure });
  };
  await reliableRetry(tryAll, { maxRetries: 2, signal }); // of hundreds of files one may well meet a bad moment
}

export async function extractAndInstallMrpack(
  packPath: string,
  stagingRoot: string,
  targetDir: string,
  onStage: OnStage,
  signal?: AbortSignal,
): Promise<void> {
  const extracted = join(stagingRoot, 'mrpack-extracted');
  onStage('Extracting .mrpack file');
  await extractZip(packPath, extracted, { stripRedundantTopLevel: false, signal });
  onStage('Downloading mods from Modrinth');
  await installMrpack(extracted, targetDir, (name) => onStage(`Downloading mods: ${name}`), signal);
}
