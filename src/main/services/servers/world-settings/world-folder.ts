import { readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { exists, isWithin } from '#node/paths';
import { replaceFile } from '#node/safe-file';
import { levelNameOf, type ParsedServerProperties } from '#shared/rules/server-properties';

/** The folder of the server's world; undefined if the name, which is untrusted input, leads outside `worlds`. */
export function worldFolderIn(worlds: string, properties: ParsedServerProperties): string | undefined {
  const world = join(worlds, levelNameOf(properties));
  return world !== worlds && isWithin(world, worlds) ? world : undefined;
}

/** Values of game rules by their names in `server.properties`. */
export type GameRules = Readonly<Record<string, string>>;

/** The settings in `server.properties` that newer games store as game rules of the world. */
export const GAME_RULES: readonly string[] = ['pvp', 'enable-command-block'];

/** The rules that the game got from the application, each with the time. */
type AppliedRules = Readonly<Record<string, { readonly value: string; readonly at: number }>>;

/** Lies in the world, because backups and copies of the world contain its game rules too. */
const notePathIn = (world: string) => join(world, '.vezorivarive-game-rules.json');

/** The rules that have changed in `server.properties` since the world got them. The world's own values hold for the others. */
export async function changedGameRules(
  world: string,
  { properties }: ParsedServerProperties,
): Promise<GameRules> {
  const applied = await readAppliedRules(world);
  const rules = GAME_RULES.map((key) => [key, String(properties[key] ?? '')] as const);
  return Object.fromEntries(
    rules.filter(([key, value]) => /^(?:true|false)$/.test(value) && value !== applied[key]?.value),
  );
}

async function readAppliedRules(world: string): Promise<AppliedRules> {
  try {
    return { ...JSON.parse(await readFile(notePathIn(world), 'utf8')) };
  } catch {
    return {}; // the world has not got any yet
  }
}

export async function saveAppliedRules(world: string, rules: GameRules): Promise<void> {
  if (Object.keys(rules).length === 0 || !(await exists(world))) return;
  const at = Date.now();
  const added = Object.entries(rules).map(([key, value]) => [key, { value, at }]);
  const applied = { ...(await readAppliedRules(world)), ...Object.fromEntries(added) };
  await replaceFile(notePathIn(world), JSON.stringify(applied));
}

/** Forgets the rules that a crashed game got but did not save. Call this before anything changes `level.dat`. */
export async function forgetUnsavedRules(world: string): Promise<void> {
  const applied = Object.entries(await readAppliedRules(world));
  if (applied.length === 0) return;
  const savedAt = await stat(join(world, 'level.dat')).then(
    ({ mtimeMs }) => mtimeMs,
    () => 0,
  );
  const saved = applied.filter(([, { at }]) => at <= savedAt);
  if (saved.length < applied.length) {
    await replaceFile(notePathIn(world), JSON.stringify(Object.fromEntries(saved)));
  }
}
