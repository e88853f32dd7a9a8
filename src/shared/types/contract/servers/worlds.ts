import type { Failure } from '../../../texts/failures';
import type { Request } from '../request';

/** A world in the game's own folder on this computer. */
export interface WorldInfo {
  readonly name: string;
  readonly folderPath: string;
  /** When the game last saved it; ISO 8601. */
  readonly lastModified: string;
  readonly gameMode: 'Survival' | 'Creative' | 'Adventure' | 'Spectator';
  /** Of the game that played it last; "Unknown" where nothing tells. */
  readonly version: string;
  readonly commandsEnabled: boolean;
  readonly iconDataUrl: string | null;
}

/** A world that a new server can start with. Nothing has been copied yet. */
export interface AcceptedWorld {
  /** The world's own folder, also when the folder of a server was chosen, or an archive of the Bedrock Edition. */
  readonly worldPath: string;
  readonly worldName: string;
  readonly minecraftVersion?: string;
  /** What is only linked to a place outside of the world, and is not copied with it. */
  readonly partsElsewhere?: readonly string[];
}

export type WorldImportResult =
  | ({ readonly success: true; readonly message: string } & AcceptedWorld)
  | {
      readonly success: false;
      /** In English, for logs. */
      readonly message: string;
      readonly failure: Failure;
    };

export interface WorldRequests {
  /**
   * The user picks a folder in a dialog that begins in the given one; null when they gave up. Without one they look for
   * a world, and with "BEDROCK_WORLDS" for one of that edition.
   */
  PICK_DIRECTORY: Request<[options?: { readonly directory?: string }], string | null>;
  PICK_BEDROCK_WORLD_IMPORT: Request<[], { readonly path: string; readonly isArchive: boolean } | null>;
  /** Those in the game's own folder, the last played ones first. */
  GET_AVAILABLE_MINECRAFT_WORLDS: Request<[], readonly WorldInfo[]>;
  GET_AVAILABLE_BEDROCK_WORLDS: Request<[], readonly WorldInfo[]>;
  /** Whether a folder is a world, or a server with one. */
  IMPORT_WORLD: Request<[{ readonly sourcePath: string }], WorldImportResult>;
  /** The same for the Bedrock Edition, whose worlds also come as ".mcworld" archives. */
  IMPORT_BEDROCK_WORLD: Request<[{ readonly sourcePath: string }], WorldImportResult>;
}
