import { stripMinecraftFormatting } from '#shared/rules/motd';

const ASSET_PATH_REGEX = /^assets\/[a-z0-9._/ -]+$/;
const LONGEST_NAME = 120;

/** Whether a path is invalid for the game or could lead out of the folder. */
export function hasInvalidEntryPath(name: string): boolean {
  if (name.includes('\\') || name.startsWith('/')) return true;
  const parts = name.split('/');
  if (parts.some((part) => part === '.' || part === '..' || part.startsWith('._'))) return true;
  if (parts.includes('__MACOSX')) return true;
  return name.startsWith('assets/') && name !== 'assets/' && !ASSET_PATH_REGEX.test(name);
}

/** The plain text of a Minecraft text component. */
function componentText(value: unknown): string {
  if (typeof value === 'string' || typeof value === 'number') return String(value);
  if (Array.isArray(value)) return value.map(componentText).join('');
  if (typeof value !== 'object' || value === null) return '';
  const { text, extra } = value as { readonly text?: unknown; readonly extra?: unknown };
  return (typeof text === 'string' ? text : '') + (Array.isArray(extra) ? componentText(extra) : '');
}

/** The description of a pack, or its file name if there is none. */
export function extractPackName(description: unknown, fileName: string): string {
  const cleanText = stripMinecraftFormatting(componentText(description)).replace(/\s+/g, ' ').trim();
  const name = cleanText || fileName.replace(/\.zip$/i, '') || fileName;
  return [...name].slice(0, LONGEST_NAME).join('');
}

export function imageExtension(bytes: Buffer): 'png' | 'jpeg' | undefined {
  const startsWith = (...signature: readonly number[]) =>
    bytes.subarray(0, signature.length).equals(Buffer.from(signature));
  if (bytes.length >= 8 && startsWith(0x89, 0x50, 0x4e, 0x47)) return 'png';
  return startsWith(0xff, 0xd8, 0xff) ? 'jpeg' : undefined;
}
