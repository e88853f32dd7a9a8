/*
 * Names of servers. Spaces inside a name are written as "-", and names that differ only in upper and lower case count
 * as equal.
 */

interface Named {
  readonly id: string;
  readonly name: string;
}

export const normalizeServerName = (name: string): string => name.trim().replace(/\s+/g, '-');

const comparable = (name: string): string => normalizeServerName(name).toLowerCase();

/** Whether a server other than the excluded one has this name. An empty name is always free. */
export function isServerNameDuplicate(name: string, servers: readonly Named[], excludeId?: string): boolean {
  const comparableName = comparable(name);
  return (
    comparableName !== '' &&
    servers.some((server) => server.id !== excludeId && comparable(server.name) === comparableName)
  );
}

/** The name for a server whose user has chosen none. */
export function generateDefaultServerName(servers: readonly Named[]): string {
  const named = (number: number) => `Quorl-Server-#${String(number).padStart(2, '0')}`;
  let number = servers.length;
  while (number <= 10_000 && isServerNameDuplicate(named(number), servers)) number++;
  return named(number);
}

/**
 * Emoji and rare characters with four bytes in UTF-8: Java cannot start programs in a folder with such a name.
 * Characters that join them to one picture are removed too.
 */
const REFUSED_BY_JAVA = /\u200d?[\u{10000}-\u{10ffff}\p{Surrogate}][\u200d\ufe0f]*/u;

export const isReadableForJava = (path: string): boolean => !REFUSED_BY_JAVA.test(path);

/** Paper refuses to run with "!" or "+" in the path of its folder. */
export const isAcceptedByPaper = (path: string): boolean => !/[!+]/.test(path);

export const suitsEveryServer = (path: string): boolean => isReadableForJava(path) && isAcceptedByPaper(path);

const DEVICE_NAME = /^(con|prn|aux|nul|com\d|lpt\d)(?=\.|$)/i;

/** Some file systems limit the length, and "-backups" or "-copy" may be added. */
const LONGEST_FOLDER_BYTES = 120;

function shortened(name: string): string {
  let bytes = 0;
  return Array.from(name)
    .filter((character) => {
      const code = character.codePointAt(0) ?? 0;
      bytes += code < 0x80 ? 1 : code < 0x800 ? 2 : code < 0x10000 ? 3 : 4;
      return bytes <= LONGEST_FOLDER_BYTES;
    })
    .join('');
}

/** Converts a server's name to a folder name that is valid on every system. */
export function toServerFolderName(name: string): string {
  const readable = name
    .replace(new RegExp(REFUSED_BY_JAVA, 'gu'), '')
    .trim()
    .replace(/\s+/g, '-')
    .replace(/[<>:"|?*\\/()!+\0-\x1f]+/g, '_') // some are refused by Paper
    .replace(/-+/g, '-');
  const folder = shortened(readable)
    .replace(/\.+$/, '') // Windows removes trailing dots, and a name of only dots is another folder
    .replace(DEVICE_NAME, '$&_'); // reserved device names of Windows
  return /^[-_]*$/.test(folder) ? 'Quorl-Server' : folder;
}

/** Creates a unique id. */
export const createServerId = (now = Date.now(), random = Math.random()): string =>
  `server-${now}-${random.toString(36).slice(2, 11)}`;
