import { isUtf8 } from 'node:buffer';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { withCharacterCodes } from '#shared/rules/server-properties';
import { codeOf } from './errors';
import { type ReplaceOptions, replaceFileWith } from './safe-file';

/*
 * Texts written by the game, its plugins or the user's editor: usually UTF-8, in older versions Latin-1. The game
 * distinguishes them in the same way.
 */

export const decodeGameText = (bytes: Buffer): string => bytes.toString(isUtf8(bytes) ? 'utf8' : 'latin1');

export const readGameText = async (path: string): Promise<string> => decodeGameText(await readFile(path));

/** A log may contain lines in both encodings, and begin in the middle of a character. */
export const decodeLog = (bytes: Buffer): string =>
  isUtf8(bytes)
    ? bytes.toString('utf8')
    : bytes
        .toString('latin1')
        .split('\n')
        .map((line) => decodeGameText(Buffer.from(line, 'latin1')))
        .join('\n');

/** Includes the backslashes before the letters, because they change the meaning of an escape. */
const BEYOND_LATIN_1 = /\\*[\u0100-\uffff]+/g;

/** Keeps the encoding of the replaced text, so that unchanged characters keep their bytes. */
function encode(path: string, text: string, present: Buffer): Buffer {
  if (isUtf8(present)) return Buffer.from(text);
  const isProperties = path.endsWith('.properties'); // only this format has escapes for characters
  const written = isProperties
    ? text.replace(BEYOND_LATIN_1, (letters) => withCharacterCodes(letters))
    : text;
  const bytes = Buffer.from(written, 'latin1');
  return bytes.toString('latin1') === written ? bytes : Buffer.from(text);
}

interface ReplaceTextOptions extends ReplaceOptions {
  /** Called with the current text right before it is replaced. Throws to stop the change. */
  readonly check?: (present: string) => void;
}

/** `replaceFile` for such a text. The file may be missing. */
export async function replaceGameText(
  path: string,
  text: string,
  { check, ...options }: ReplaceTextOptions = {},
): Promise<void> {
  const read = () =>
    readFile(path).catch((error) => {
      if (codeOf(error) === 'ENOENT') return Buffer.alloc(0);
      throw error;
    });
  const bytes = encode(path, text, await read());
  await replaceFileWith(
    path,
    async (file) => {
      await file.writeFile(bytes);
      if (!check) return;
      await file.sync(); // slow, so another program may write meanwhile
      check(decodeGameText(await read()));
    },
    options,
  );
}

export const SERVER_PROPERTIES = 'server.properties';

/**
 * The text of `server.properties`, empty when the file does not exist. Throws for an unreadable file, because a
 * caller would otherwise overwrite it.
 */
export async function readServerPropertiesIn(
  serverDir: string,
  read: (path: string) => Promise<string> = readGameText,
): Promise<string> {
  try {
    return await read(join(serverDir, SERVER_PROPERTIES));
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return '';
    throw error;
  }
}

export const writeServerPropertiesIn = (
  serverDir: string,
  text: string,
  options?: ReplaceTextOptions,
): Promise<void> => replaceGameText(join(serverDir, SERVER_PROPERTIES), text, options);
