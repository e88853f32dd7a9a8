import type { PropertyValue } from '../../../rules/server-properties';
import type { PlainResult, Result } from '../../result';
import type { Request } from '../request';

/** Folders are those of servers on the list, as their records name them. */
export interface ServerFilesRequests {
  /** The text of `server.properties`, empty while there is none. */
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
        /** The text that the new one was made of: when another one stands there by now, `propertiesChanged` is the answer. */
        readonly baseContent?: string;
      },
    ],
    /** The text as it was written: the file keeps its line breaks, and older games get their codes for letters. */
    Result<{ readonly success: true; readonly content: string }>
  >;

  /** Null when the folder holds no icon. */
  GET_SERVER_ICON_AS_DATA_URI: Request<[folder: string], string | null>;
  /** Without a picture, the server gets the icon of the season. */
  SAVE_DEFAULT_SERVER_ICON: Request<[folder: string, base64?: string], PlainResult>;
  /** Puts a picture where `SAVE_SERVER_ICON` can read it, and answers its path. */
  SAVE_TEMP_FILE: Request<[picture: Uint8Array], string>;
  /** Makes an icon of any PNG picture. */
  SAVE_SERVER_ICON: Request<
    [{ readonly inputImagePath: string; readonly serverDirectory: string }],
    PlainResult<{ readonly iconDataUri: string }>
  >;
}

export interface ServerFilesPlainEvents {
  /** Everything that the properties of a server say now. */
  SERVER_PROPERTIES_UPDATED: [
    update: {
      readonly serverId: string;
      readonly properties: Readonly<Record<string, PropertyValue>>;
    },
  ];
}
