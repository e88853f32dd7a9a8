import { readFile } from 'node:fs/promises';

/**
 * A server jar for one version: the stand-in game with the version's name as the archive comment, which also makes
 * the bytes of each version different.
 */
export async function serverJar(name: string): Promise<Buffer> {
  const game = await readFile('sandbox/game/game.jar'); // relative to the project folder
  const comment = Buffer.from(name);
  const length = Buffer.alloc(2);
  length.writeUInt16LE(comment.length);
  return Buffer.concat([game.subarray(0, -2), length, comment]);
}
