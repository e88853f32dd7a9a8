import { isUtf8 } from 'node:buffer';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { withCharacterCodes } from '#shared/rules/server-properties';
import { codeOf } from './errors';
import { type ReplaceOptions, replaceFileWith } from './safe-file';

/*
 * Texts that the game, its plugins or the user's editor have written: most in UTF-8, older ones in Latin-1. The game
 * itself tells them apart in the same way.
 */

export const decodeGameText = (bytes: Buffer): string => bytes.toString(isUtf8(bytes) ? 'utf8' : 'latin1');

export const readGameText = async (path: string): Promise<string> => decodeGameText(await readFile(path));

/** A log may hold lines in both encodings, and begin in the middle of a letter. */
export const decodeLog = (bytes: Buffer): string =>
  isUtf8(bytes)
    ? bytes.toString('utf8')
    : bytes
        .toString('latin1')
        .split('\n')
        .map((line) => decodeGameText(Buffer.from(line, 'latin1')))
        .join('\n');

const BEYOND_LATIN_1 = /\\*[\u0100-\uffff]+/g;

/** A text keeps the encoding of the one that it replaces, so that every letter that was not changed keeps its bytes. */
function encode(path: string, text: string, present: Buffer): Buffer {
  if (isUtf8(present)) return Buffer.from(text);
  const isProperties = path.endsWith('.properties'); // no other file knows codes for letters
  const written = isProperties
    ? text.replace(BEYOND_LATIN_1, (letters) => withCharacterCodes(letters))
    : text;
  const bytes = Buffer.from(written, 'latin1');
  return bytes.toString('latin1') === written ? bytes : Buffer.from(text);
}

interface ReplaceTextOptions extends ReplaceOptions {
  /** Called with the text that still stands there, right before the new one takes its place. What it throws stops that. */
  readonly check?: (present: string) => void;
}

/** `replaceFile` for such a text. There need not be one yet. */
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
      await file.sync(); // takes long, and another program may write meanwhile
      check(decodeGameText(await read()));
    },
    options,
  );
}

export const SERVER_PROPERTIES = 'server.properties';

/**
 * The text of a server's `server.properties`, empty while there is none. A file that cannot be read fails: a caller that
 * took it for empty would write it anew.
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
