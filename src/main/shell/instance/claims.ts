import { randomBytes } from 'node:crypto';
import { link, mkdtemp, readdir, readFile, readlink, rm, rmdir, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { codeOf } from '#node/errors';

/*
 * A folder with numbered claims, each with the address at which their process listens for later starts. The
 * highest number is the lock. A claim is good while its address takes a connection, which the system sees to as
 * long as the process lives, however busy it is, and no longer. When nobody is there, the next number is free to
 * take, and only one can take it.
 *
 * Numbers are never used twice. A start that was delayed between looking and taking therefore pushes nobody out:
 * it finds that the claim it wanted to follow is gone.
 */

/** Longer paths of sockets are cut off on some systems. */
const MAX_SOCKET_PATH = 103;

export interface Claim {
  readonly number: number;
  /** A socket in the folder by its name, so that a copy of the folder does not lead to the original. */
  readonly address: string;
}

/** A name that nobody else uses, and that is never a number. */
const newName = (kind: string) => `${kind}-${randomBytes(6).toString('hex')}`;

export const addressOf = (folder: string, claim: Claim): string => resolve(folder, claim.address);

/**
 * Creates a claim with its content at once; false when the name is taken. Links hold their text in the folder itself,
 * so that a full disk keeps nobody from starting the application and making room. Windows lets only some users make
 * them, and keeps files as small as these in the folder anyway.
 */
async function createWhole(folder: string, name: string, content: string): Promise<boolean> {
  const path = join(folder, name);
  try {
    if (process.platform === 'win32') await createFile(folder, path, content);
    else await symlink(content, path);
    return true;
  } catch (error) {
    if (codeOf(error) === 'EEXIST') return false;
    throw error;
  }
}

async function createFile(folder: string, path: string, content: string): Promise<void> {
  const aside = join(folder, newName('new'));
  await writeFile(aside, content, { flag: 'wx', mode: 0o600 });
  try {
    await link(aside, path);
  } finally {
    await rm(aside, { force: true }).catch(() => {}); // a virus scanner may hold it; it does no harm
  }
}

/** Earlier versions wrote files everywhere. */
const contentOf = (path: string): Promise<string> => readlink(path).catch(() => readFile(path, 'utf8'));

const claimNumbers = async (folder: string): Promise<number[]> =>
  (await readdir(folder))
    .filter((name) => /^\d+$/.test(name))
    .map(Number)
    .sort((a, b) => a - b);

/** Undefined when the claim is gone, or (on Windows) on its way out. */
async function readClaim(folder: string, number: number): Promise<Claim | undefined> {
  try {
    return { number, address: await contentOf(join(folder, String(number))) };
  } catch (error) {
    if (['ENOENT', 'EPERM', 'EBUSY'].includes(codeOf(error) ?? '')) return undefined;
    throw error;
  }
}

/** The claim that counts; undefined when it is just changing. A new folder begins with one that nobody answers for. */
export async function latestClaim(folder: string): Promise<Claim | undefined> {
  const number = (await claimNumbers(folder)).at(-1);
  if (number === undefined) await createWhole(folder, '0', newName('none'));
  return readClaim(folder, number ?? 0);
}

/** Takes the number after a claim that nobody answers for. Undefined when somebody else was quicker. */
export async function follow(folder: string, dead: Claim, address: string): Promise<Claim | undefined> {
  const mine: Claim = { number: dead.number + 1, address };
  if (!(await createWhole(folder, String(mine.number), address))) return undefined;
  if ((await readClaim(folder, dead.number))?.address === dead.address) return mine;
  await rm(join(folder, String(mine.number)), { force: true }).catch(() => {}); // the next holder removes it
  return undefined;
}

/** Removes a socket, with the folder that was made for it alone. */
export async function removeAddress(folder: string, claim: Claim): Promise<void> {
  if (process.platform === 'win32') return;
  const address = addressOf(folder, claim);
  await rm(address, { force: true });
  if (dirname(address) !== resolve(folder)) await rmdir(dirname(address)).catch(() => {});
}

/** Removes the claims before this one, the oldest first, and what their processes left behind. */
export async function removeBefore(folder: string, latest: Claim): Promise<void> {
  for (const number of await claimNumbers(folder)) {
    if (number >= latest.number) return;
    const old = await readClaim(folder, number);
    if (old) await removeAddress(folder, old);
    await rm(join(folder, String(number)), { force: true });
  }
}

/** An address that only this user can reach, and that nobody can know in advance. */
export async function newAddress(folder: string): Promise<string> {
  if (process.platform === 'win32') return `\\\\.\\pipe\\vezorivarive-${randomBytes(16).toString('hex')}`;
  const name = newName('line');
  if (Buffer.byteLength(join(folder, name)) <= MAX_SOCKET_PATH) return name;
  return join(await mkdtemp(join(process.env.XDG_RUNTIME_DIR || tmpdir(), 'vezorivarive-')), 'instance');
}
