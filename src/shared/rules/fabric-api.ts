/**
 * Recognises Fabric API in rows whose fields differ by catalogue; one matching field is enough.
 * This id is in lower case because `lower` converts the row's value before they are compared.
 */
const MODRINTH_PROJECT = 'p7dr8msh';
const CURSEFORGE_PROJECT = 306612;

const lower = (value: unknown): string => String(value ?? '').toLowerCase();

/** Whether a row of any list is Fabric API, which almost every Fabric mod requires. */
export function isFabricApiMod(mod: unknown): boolean {
  if (typeof mod !== 'object' || mod === null) return false;
  const row = mod as Readonly<Record<string, unknown>>;
  const { id, projectId, name, slug } = row;
  const ofCurseForge = row.curseForgeId ?? row.curseforgeId ?? row.curseForgeProjectId;
  // A plain project number counts only when the source is `curseforge`, so 306612 from `modrinth`
  // is not a match.
  return (
    [id, projectId].some((own) => lower(own) === MODRINTH_PROJECT) ||
    Number(ofCurseForge) === CURSEFORGE_PROJECT ||
    (row.source === 'curseforge' && Number(projectId ?? id) === CURSEFORGE_PROJECT) ||
    [id, row.mod_id, slug].some((own) => lower(own) === 'fabric-api') ||
    /^fabric api(?: |$)/.test(lower(name)) ||
    lower(row.fileName ?? row.filename).includes('fabric-api')
  );
}
