import { isModpackRow } from '#shared/rules/installed-content';
import type { ServerRecord } from '#shared/types/server-record';

/** Where earlier versions wrote it, the best first. */
const NAME_FIELDS = ['displayName', 'name', 'modName', 'modpackName'];

/** The modpack that a server plays, by the first name that is known of it. Its row may be as old as the server. */
export function modpackNameOf({ required_mods: mods = [] }: Pick<ServerRecord, 'required_mods'>) {
  return mods
    .filter(isModpackRow)
    .flatMap((row: object) => {
      const fields = new Map<string, unknown>(Object.entries(row));
      return NAME_FIELDS.map((field) => String(fields.get(field) ?? '').trim());
    })
    .find(Boolean);
}
