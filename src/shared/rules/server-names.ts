/*
 * Names of servers. A blank inside one is written as "-", and two names are the same when nothing but their letter
 * case tells them apart.
 */

interface Named {
  readonly id: string;
  readonly name: string;
}

export const normalizeServerName = (name: string): string => name.trim().replace(/\s+/g, '-');

const comparable = (name: string): string => normalizeServerName(name).toLowerCase();

/** Whether another server than the excluded one has the name. No name at all is never taken. */
export function isServerNameDuplicate(name: string, servers: readonly Named[], excludeId?: string): boolean {
  const wanted = comparable(name);
  return (
    wanted !== '' && servers.some((server) => server.id !== excludeId && comparable(server.name) === wanted)
  );
}

/** The name of a server for which the user chose none. */
export function generateDefaultServerName(servers: readonly Named[]): string {
  const named = (number: number) => `Quorl-Server-#${String(number).padStart(2, '0')}`;
  let number = servers.length;
  while (number <= 10_000 && isServerNameDuplicate(named(number), servers)) number++;
  return named(number);
}

/**
 * Emoji and rare letters that take four bytes in UTF-8: Java cannot open a program in a folder with one in its name.
 * What joins them to a single picture goes too.
 */
const REFUSED_BY_JAVA = /\u200d?[\u{10000}-\u{10ffff}\p{Surrogate}][\u200d\ufe0f]*/u;

export const isReadableForJava = (path: string): boolean => !REFUSED_BY_JAVA.test(path);

const DEVICE_NAME = /^(con|prn|aux|nul|com\d|lpt\d)(?=\.|$)/i;

/** Some disks take no longer names, and "-backups" or "-copy" may follow. */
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

/** The name of a server's folder: one folder on every system, whatever the server is called. */
export function toServerFolderName(name: string): string {
  const readable = name
    .replace(new RegExp(REFUSED_BY_JAVA, 'gu'), '')
    .trim()
    .replace(/\s+/g, '-')
    .replace(/[<>:"|?*\\/()!+\0-\x1f]+/g, '_') // Paper runs in no folder with "!" or "+" in its name
    .replace(/-+/g, '-');
  const folder = shortened(readable)
    .replace(/\.+$/, '') // Windows drops them, and nothing but dots is another folder
    .replace(DEVICE_NAME, '$&_'); // there, these are no files
  return /^[-_]*$/.test(folder) ? 'Quorl-Server' : folder;
}

/** An id that no other server gets. */
export const createServerId = (now = Date.now(), random = Math.random()): string =>
  `server-${now}-${random.toString(36).slice(2, 11)}`;
