import { isModpackRow } from '#shared/rules/installed-content';
import type { ServerRecord } from '#shared/types/server-record';

/** The fields in which earlier versions stored the name, in order of preference. */
const NAME_FIELDS = ['displayName', 'name', 'modName', 'modpackName'];

/** The name of the server's modpack, or undefined. Old records use other fields. */
export function modpackNameOf({ required_mods: mods = [] }: Pick<ServerRecord, 'required_mods'>) {
  return mods
    .filter(isModpackRow)
    .flatMap((row: object) => {
      const fields = new Map<string, unknown>(Object.entries(row));
      return NAME_FIELDS.map((field) => String(fields.get(field) ?? '').trim());
    })
    .find(Boolean);
}
