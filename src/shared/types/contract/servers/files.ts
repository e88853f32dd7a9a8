import type { PropertyValue } from '../../../rules/server-properties';
import type { PlainResult, Result } from '../../result';
import type { Request } from '../request';

/** Folders must belong to servers on the list. */
export interface ServerFilesRequests {
  /** The text of `server.properties`, empty when the file does not exist. */
  READ_SERVER_PROPERTIES: Request<
    [{ readonly serverId: string; readonly serverPath: string }],
    Result<{ readonly content: string }>
  >;
  WRITE_SERVER_PROPERTIES: Request<
    [
      {
        readonly serverDirectory: string;
        readonly content: string;
        readonly serverId?: string;
        /** The text before the user's changes. When the file has changed meanwhile, returns `propertiesChanged`. */
        readonly baseContent?: string;
      },
    ],
    /**
     * The written text. It may differ: the file keeps its line breaks, and older games read special letters only as codes
     * such as "\u00e9".
     */
    Result<{ readonly success: true; readonly content: string }>
  >;

  /** Null when the folder contains no icon. */
  GET_SERVER_ICON_AS_DATA_URI: Request<[folder: string], string | null>;
  /** Without a picture, the server gets the seasonal default icon. */
  SAVE_DEFAULT_SERVER_ICON: Request<[folder: string, base64?: string], PlainResult>;
  /** Saves a picture for `SAVE_SERVER_ICON` and returns its path. */
  SAVE_TEMP_FILE: Request<[picture: Uint8Array], string>;
  /** Converts any PNG picture to an icon. */
  SAVE_SERVER_ICON: Request<
    [{ readonly inputImagePath: string; readonly serverDirectory: string }],
    PlainResult<{ readonly iconDataUri: string }>
  >;
}

/** An event whose channel has no key in `IPC_CHANNELS`. */
export interface ServerFilesPlainEvents {
  /** All current properties of a server. */
  SERVER_PROPERTIES_UPDATED: [
    update: {
      readonly serverId: string;
      readonly properties: Readonly<Record<string, PropertyValue>>;
    },
  ];
}
