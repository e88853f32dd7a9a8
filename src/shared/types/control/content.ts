import type { PluginRow } from '../prepare-request';
import type { Done, Route } from './route';

/** A jar to install, with the common fields of mods and plugins. Rows are external and unchecked. */
export interface JarRow {
  /** "curseforge", or any other text for a file with an address. */
  readonly source?: string;
  readonly name?: string;
  /** False when the user has disabled the file. */
  readonly enabled?: boolean;
  readonly fileName?: string;
  /** The file id on CurseForge; `versionId` replaces it when it is missing. */
  readonly fileID?: string | number | null;
  readonly versionId?: string | number | null;
  /** For a CurseForge file also a path on this computer, when the host has already downloaded it. */
  readonly fileUrl?: string;
  readonly sha512?: string;
  /** The project id in its catalogue. A newer file replaces the older one of the same project. */
  readonly projectId?: string | number | null;
  /** The game version that the file was chosen for. */
  readonly gameVersion?: string;
  /** Keeps an existing build of the same mod instead of installing this one. */
  readonly givesWay?: boolean;
  /** Files to delete after the installation. */
  readonly replaces?: readonly string[];
}

/** Files that cannot be deleted are listed in the result and cause no error. */
export interface Deletion {
  readonly deletedFiles: readonly string[];
  readonly warnings: readonly string[];
}

export interface ContentRoutes {
  'GET /mods': Route<{ readonly files: readonly string[] }>;
  'POST /mods': Route<Done, { readonly mods: readonly JarRow[] }>;
  /** With type "modpack", deletes the mods of the server's pack. */
  'DELETE /mods': Route<Deletion, { readonly fileName: string; readonly type?: string }>;
  'GET /plugins': Route<{ readonly files: readonly string[] }>;
  'POST /plugins': Route<Done, PluginRow>;
  'POST /plugins/batch': Route<Done, { readonly plugins: readonly PluginRow[] }>;
  'DELETE /plugins': Route<Done, { readonly fileName: string }>;
}
