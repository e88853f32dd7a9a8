import type { Failure } from '../../../texts/failures';
import type { ContentSource } from '../../content';
import type { LoaderType } from '../../server-record';
import type { Request } from '../request';

/** The metadata of a modpack file. The user has to choose missing values. */
export interface PackAnalysis {
  /** The name given by the authors. */
  readonly title?: string;
  readonly minecraftVersion?: string;
  readonly loader?: LoaderType;
  /** In the pack's format: Forge's version without the game version. */
  readonly loaderVersion?: string;
  /** The pack has Modrinth's format, which says exactly what it needs. */
  readonly isModrinth?: boolean;
  /** All content is inside one folder. */
  readonly duplicateDir: boolean;
  /** Only for server packs. The first true value decides, and the following ones are not determined. */
  readonly hasModsFolder?: boolean;
  readonly hasManifestJson?: boolean;
  readonly hasModsInOverrides?: boolean;
  readonly hasInstallerScript?: boolean;
}

/** A pack that is not downloaded yet, identified by a version id or file id. */
export interface PackInCatalogue {
  readonly source: ContentSource;
  readonly versionId: string;
}

export interface ChosenPack extends PackAnalysis {
  /** For a pack from a catalogue, its address. */
  readonly path: string;
  /** The file name without characters that are invalid in folder names. */
  readonly name: string;
}

interface PackRefusal {
  /** In English, for logs. */
  readonly error: string;
  readonly failure: Failure;
}

type ModpackAnalysis =
  | { readonly canceled: true }
  | { readonly canceled: false; readonly analysis: ChosenPack }
  | ({ readonly canceled: false; readonly analysis?: undefined } & PackRefusal);

/** A file from which a server can be created. */
export interface PackFile {
  readonly path: string;
  readonly name: string;
  /** Unknown for server packs. */
  readonly minecraftVersion?: string;
}

/** Offered by `hostBridge`. The application's own pages use `process-modpack-selection`. */
export interface PackRequests {
  /** The user selects a ".mrpack" file or a server pack in a dialog. Returns at once whether it is usable. */
  SELECT_MODPACK_FILE: Request<
    [],
    ({ readonly valid: true } & PackFile) | ({ readonly valid: false } & PackRefusal)
  >;
  /** Reads a server pack by its path. */
  VALIDATE_SERVER_PACK_ZIP: Request<
    [{ readonly path: string }],
    { readonly ok: true; readonly analysis: PackAnalysis } | ({ readonly ok: false } & PackRefusal)
  >;
}

/** A request whose channel has no key in `IPC_CHANNELS`. */
export interface PackPlainRequests {
  /**
   * The user selects a ".mrpack" or ".zip" file in a dialog, unless the pack is already known. The file is not
   * unpacked.
   */
  'process-modpack-selection': Request<
    [chosen?: { readonly path: string } | PackInCatalogue],
    ModpackAnalysis
  >;
}
