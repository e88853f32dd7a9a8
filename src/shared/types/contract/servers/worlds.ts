import type { Failure } from '../../../texts/failures';
import type { Request } from '../request';

/** A world in the game's own folder on this computer. */
export interface WorldInfo {
  readonly name: string;
  readonly folderPath: string;
  /** The last save by the game; ISO 8601. */
  readonly lastModified: string;
  readonly gameMode: 'Survival' | 'Creative' | 'Adventure' | 'Spectator';
  /** The version of the game that last saved the world; "Unknown" when the world does not name it. */
  readonly version: string;
  readonly commandsEnabled: boolean;
  readonly iconDataUrl: string | null;
}

/** A suitable world for a new server, before it is copied. */
export interface AcceptedWorld {
  /**
   * The folder of the world itself, even when the user has selected a server folder, or an archive of the Bedrock
   * Edition.
   */
  readonly worldPath: string;
  readonly worldName: string;
  readonly minecraftVersion?: string;
  /** Links to places outside the world, which are not copied. */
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
   * The user selects a folder in a dialog, which starts in the given one; null after a cancellation. Without one, the
   * dialog starts where worlds are stored, and with "BEDROCK_WORLDS" where those of the Bedrock Edition are.
   */
  PICK_DIRECTORY: Request<[options?: { readonly directory?: string }], string | null>;
  PICK_BEDROCK_WORLD_IMPORT: Request<[], { readonly path: string; readonly isArchive: boolean } | null>;
  /** The worlds in the game's own folder, the last played ones first. */
  GET_AVAILABLE_MINECRAFT_WORLDS: Request<[], readonly WorldInfo[]>;
  GET_AVAILABLE_BEDROCK_WORLDS: Request<[], readonly WorldInfo[]>;
  /** Whether a folder is a world or a server with a world. */
  IMPORT_WORLD: Request<[{ readonly sourcePath: string }], WorldImportResult>;
  /** The same for the Bedrock Edition, whose worlds may also be ".mcworld" archives. */
  IMPORT_BEDROCK_WORLD: Request<[{ readonly sourcePath: string }], WorldImportResult>;
}
