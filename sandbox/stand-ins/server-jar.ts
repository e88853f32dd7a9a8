import { readFile } from 'node:fs/promises';

/**
 * The jar that stands in for the server of one version: the game of this sandbox, with the version's name as the
 * archive's comment, so that no two versions have the same bytes.
 */
export async function serverJar(name: string): Promise<Buffer> {
  const game = await readFile('sandbox/game/game.jar'); // tests and the sandbox run in the project's folder
  const comment = Buffer.from(name);
  const length = Buffer.alloc(2);
  length.writeUInt16LE(comment.length);
  return Buffer.concat([game.subarray(0, -2), length, comment]);
}
