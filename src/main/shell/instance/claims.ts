import { randomBytes } from 'node:crypto';
import { link, mkdtemp, readdir, readFile, readlink, rm, rmdir, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { codeOf } from '#node/errors';

/*
 * The lock is a folder with numbered claims. Each claim contains the address at which its process listens for
 * later starts, and the claim with the highest number holds the lock. A claim is valid while its address accepts
 * connections, which the operating system guarantees for exactly as long as the process lives. When no process
 * answers, the next number can be taken, by one process only.
 *
 * Numbers are never reused. A start that was delayed before taking a number notices that the claim it wanted to
 * replace is gone, and so cannot replace a running instance.
 */

/** Some systems cut off longer socket paths. */
const MAX_SOCKET_PATH = 103;

export interface Claim {
  readonly number: number;
  /** A file name in the folder, so that a copied folder does not refer to the original one. */
  readonly address: string;
}

/** A unique name that is never a number. */
const newName = (kind: string) => `${kind}-${randomBytes(6).toString('hex')}`;

export const addressOf = (folder: string, claim: Pick<Claim, 'address'>): string =>
  resolve(folder, claim.address);

/**
 * Creates a claim together with its content; returns false when the name is taken. A symbolic link stores
 * its text in the folder itself, so this works on a full disk too. On Windows most users may not create
 * links, and small files need no extra space there anyway.
 */
async function createClaim(folder: string, name: string, content: string): Promise<boolean> {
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
  const temporaryPath = join(folder, newName('new'));
  await writeFile(temporaryPath, content, { flag: 'wx', mode: 0o600 });
  try {
    await link(temporaryPath, path);
  } finally {
    await rm(temporaryPath, { force: true }).catch(() => {}); // a virus scanner may block the deletion, which does no harm
  }
}

/** Earlier versions wrote files instead of links. */
const contentOf = (path: string): Promise<string> => readlink(path).catch(() => readFile(path, 'utf8'));

const claimNumbers = async (folder: string): Promise<number[]> =>
  (await readdir(folder))
    .filter((name) => /^\d+$/.test(name))
    .map(Number)
    .sort((a, b) => a - b);

/** Undefined when the claim is deleted, or is being deleted on Windows. */
async function readClaim(folder: string, number: number): Promise<Claim | undefined> {
  try {
    return { number, address: await contentOf(join(folder, String(number))) };
  } catch (error) {
    if (['ENOENT', 'EPERM', 'EBUSY'].includes(codeOf(error) ?? '')) return undefined;
    throw error;
  }
}

/**
 * The claim that holds the lock; undefined while it is changing. In a new folder, creates a claim without a
 * process.
 */
export async function latestClaim(folder: string): Promise<Claim | undefined> {
  const number = (await claimNumbers(folder)).at(-1);
  if (number === undefined) await createClaim(folder, '0', newName('none'));
  return readClaim(folder, number ?? 0);
}

/** Takes the next number after a claim whose process has ended. Undefined when another process was faster. */
export async function takeNextNumber(
  folder: string,
  dead: Claim,
  address: string,
): Promise<Claim | undefined> {
  const mine: Claim = { number: dead.number + 1, address };
  if (!(await createClaim(folder, String(mine.number), address))) return undefined;
  if ((await readClaim(folder, dead.number))?.address === dead.address) return mine;
  await rm(join(folder, String(mine.number)), { force: true }).catch(() => {}); // if this fails, the next holder of the lock deletes it
  return undefined;
}

/** Deletes a socket, and the folder that was created only for it. */
export async function removeAddress(folder: string, claim: Pick<Claim, 'address'>): Promise<void> {
  if (process.platform === 'win32') return;
  const address = addressOf(folder, claim);
  await rm(address, { force: true });
  if (dirname(address) !== resolve(folder)) await rmdir(dirname(address)).catch(() => {});
}

/** Deletes older claims, oldest first, and the sockets of their processes. */
export async function removeBefore(folder: string, latest: Claim): Promise<void> {
  for (const number of await claimNumbers(folder)) {
    if (number >= latest.number) return;
    const old = await readClaim(folder, number);
    if (old) await removeAddress(folder, old);
    await rm(join(folder, String(number)), { force: true });
  }
}

/** An address that only this user can reach and other processes cannot guess. */
export async function newAddress(folder: string): Promise<string> {
  if (process.platform === 'win32') return `\\\\.\\pipe\\vezorivarive-${randomBytes(16).toString('hex')}`;
  const name = newName('line');
  if (Buffer.byteLength(join(folder, name)) <= MAX_SOCKET_PATH) return name;
  return join(await mkdtemp(join(process.env.XDG_RUNTIME_DIR || tmpdir(), 'vezorivarive-')), 'instance');
}
