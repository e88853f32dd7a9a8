import type { PluginRow } from '../prepare-request';
import type { Done, Route } from './route';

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
  /** On its catalogue. A newer file of a project takes the place of the older one. */
  readonly projectId?: string | number | null;
  /** The game's version that it was chosen for. */
  readonly gameVersion?: string;
  /** Another build of it that is there already does as well, and stays. */
  readonly givesWay?: boolean;
  /** Files whose place it takes: they go once it is there. */
  readonly replaces?: readonly string[];
}

/** What cannot be deleted is told and is no failure. */
export interface Deletion {
  readonly deletedFiles: readonly string[];
  readonly warnings: readonly string[];
}

export interface ContentRoutes {
  'GET /mods': Route<{ readonly files: readonly string[] }>;
  'POST /mods': Route<Done, { readonly mods: readonly JarRow[] }>;
  /** Of type "modpack", the mods of the pack that the server was made from. */
  'DELETE /mods': Route<Deletion, { readonly fileName: string; readonly type?: string }>;
  'GET /plugins': Route<{ readonly files: readonly string[] }>;
  'POST /plugins': Route<Done, PluginRow>;
  'POST /plugins/batch': Route<Done, { readonly plugins: readonly PluginRow[] }>;
  'DELETE /plugins': Route<Done, { readonly fileName: string }>;
}
