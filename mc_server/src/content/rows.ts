/** A mod or pack that a server needs, as its record keeps it. */
export interface RequiredModRow {
  /** "mod" or "modpack". */
  readonly type?: string;
  /** "modrinth", "curseforge", "local" or "custom". */
  readonly source?: string;
  /** "server" or "client" when only that side runs it. */
  readonly modScope?: string;
  /** False when the user has switched it off. */
  readonly enabled?: boolean;
  readonly id?: string;
  readonly projectId?: string;
  readonly name?: string;
  readonly versionId?: string;
  /** On CurseForge. */
  readonly fileID?: string | number;
  readonly modVersion?: string;
  readonly versionNumber?: string;
  readonly mcVersion?: string;
  readonly supportedMcVersions?: readonly string[];
  readonly loader?: string;
  readonly fileName?: string;
  readonly fileUrl?: string;
  /** What the file must have, where its source says so. */
  readonly sha512?: string;
  readonly icon_url?: string;
}

/** A jar to install: whatever a mod's and a plugin's row have in common. Rows come from outside. */
export interface JarRow {
  /** "curseforge", or anything else for a file that has an address. */
  readonly source?: string;
  readonly name?: string;
  /** False when the user has switched it off. */
  readonly enabled?: boolean;
  readonly fileName?: string;
  /** On CurseForge; `versionId` stands in for it. */
  readonly fileID?: string | number | null;
  readonly versionId?: string | number | null;
  /** For a file of CurseForge also a path on this computer, when the host has fetched it already. */
  readonly fileUrl?: string;
  readonly sha512?: string;
}

/** The number of a row's file on CurseForge. */
export function curseForgeFileId({ fileID, versionId }: JarRow): number | undefined {
  const id = Number(String(fileID ?? '').trim() === '' ? versionId : fileID);
  return Number.isSafeInteger(id) && id > 0 ? id : undefined;
}

/** Whether a text names a file in the folder where it is looked for, and nothing elsewhere. */
export const isFileName = (name: unknown): name is string =>
  typeof name === 'string' && /^[^/\\]+$/.test(name) && name !== '.' && name !== '..';
