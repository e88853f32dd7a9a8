import { readFile, realpath, stat } from 'node:fs/promises';
import { join, sep } from 'node:path';
import { withFolderTimeout } from '#node/folders/folder-timeout';
import { isShowableIcon } from '#node/picture-size';
import { replaceFile } from '#node/safe-file';

const ICON_FILE = 'server-icon.png';
/** Much larger than a picture of 64 × 64 pixels. */
const LARGEST_ICON = 256 * 1024;

interface FoundIcon {
  readonly path: string;
  /** Changes with each new icon. */
  readonly version: string;
}

/** The icon in a server's folder; undefined if it is missing or invalid, or the drive does not respond. */
const findIcon = (folder: string): Promise<FoundIcon | undefined> =>
  withFolderTimeout(folder, () => lookForIcon(folder)).catch(() => undefined);

async function lookForIcon(folder: string): Promise<FoundIcon | undefined> {
  try {
    const path = await realpath(join(folder, ICON_FILE));
    if (!path.startsWith((await realpath(folder)) + sep)) {
      console.warn(`Path traversal attempt detected: ${folder}`);
      return undefined;
    }
    const stats = await stat(path);
    if (!stats.isFile() || stats.size > LARGEST_ICON) return undefined;
    return { path, version: `${path} ${stats.mtimeMs} ${stats.size}` };
  } catch {
    return undefined;
  }
}

export async function readIcon(folder: string): Promise<Buffer | undefined> {
  const iconFile = await findIcon(folder);
  return iconFile && readFile(iconFile.path).catch(() => undefined);
}

/** The icons that were last sent to the window, by folder. */
const sentIcons = new Map<string, { readonly version: string; readonly dataUri: string }>();

export const toDataUri = (icon: Buffer): string => `data:image/png;base64,${icon.toString('base64')}`;

export async function getServerIconAsDataUri(folder: string): Promise<string | null> {
  const iconFile = await findIcon(folder);
  if (!iconFile) return null;
  const sentIcon = sentIcons.get(folder);
  if (sentIcon?.version === iconFile.version) return sentIcon.dataUri;
  const icon = await readFile(iconFile.path).catch(() => undefined);
  if (!icon || !isShowableIcon(icon)) return null;
  const dataUri = toDataUri(icon);
  sentIcons.set(folder, { version: iconFile.version, dataUri });
  return dataUri;
}

/** Writes the icon of a server. Throws if the folder is missing, instead of creating it. */
export async function writeIcon(folder: string, icon: Buffer): Promise<void> {
  const isFolder = await stat(folder).then(
    (stats) => stats.isDirectory(),
    () => false,
  );
  if (!isFolder) throw new Error('Server directory does not exist or is not a directory');
  await replaceFile(join(folder, ICON_FILE), icon);
}
