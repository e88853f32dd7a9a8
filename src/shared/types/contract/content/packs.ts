import type { Failure } from '../../../texts/failures';
import type { ContentSource } from '../../content';
import type { LoaderType } from '../../server-record';
import type { Request } from '../request';

/** What the file of a modpack tells about itself. What it does not tell, the user has to. */
export interface PackAnalysis {
  /** As its makers call it. */
  readonly title?: string;
  readonly minecraftVersion?: string;
  readonly loader?: LoaderType;
  /** As the pack writes it: Forge's without the game's version. */
  readonly loaderVersion?: string;
  /** Everything in it lies in a folder of its own. */
  readonly duplicateDir: boolean;
  /** Only server packs have a layout. The first that is true settles it, and the others are not looked for. */
  readonly hasModsFolder?: boolean;
  readonly hasManifestJson?: boolean;
  readonly hasModsInOverrides?: boolean;
  readonly hasInstallerScript?: boolean;
}

/** A pack that is not on this computer yet, by the id of a version or the number of a file. */
export interface PackInCatalogue {
  readonly source: ContentSource;
  readonly versionId: string;
}

export interface ChosenPack extends PackAnalysis {
  /** Of one in a catalogue, its address. */
  readonly path: string;
  /** From the name of the file, without what no folder can be called. */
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

/** A file of which a server can be made. */
export interface PackFile {
  readonly path: string;
  readonly name: string;
  /** A server pack does not tell. */
  readonly minecraftVersion?: string;
}

export interface PackRequests {
  /** The user picks a ".mrpack" or a server pack in a dialog, and hears at once whether it can be used. */
  SELECT_MODPACK_FILE: Request<
    [],
    ({ readonly valid: true } & PackFile) | ({ readonly valid: false } & PackRefusal)
  >;
  VALIDATE_SERVER_PACK_ZIP: Request<
    [{ readonly path: string }],
    { readonly ok: true; readonly analysis: PackAnalysis } | ({ readonly ok: false } & PackRefusal)
  >;
}

export interface PackPlainRequests {
  /** The user picks a ".mrpack" or ".zip" in a dialog, unless the pack is known already. Nothing is unpacked. */
  'process-modpack-selection': Request<
    [chosen?: { readonly path: string } | PackInCatalogue],
    ModpackAnalysis
  >;
}
