import type { Failure } from '../../texts/failures';

/**
 * What travels between the page's bridge and the host, as JSON. `args` are in the order of the call; a value
 * that JSON does not know arrives as null or not at all.
 */
export type FromPage =
  | {
      readonly kind: 'request';
      readonly id: number;
      readonly channel: string;
      readonly args: readonly unknown[];
    }
  | { readonly kind: 'message'; readonly channel: string; readonly args: readonly unknown[] };

export type ToPage =
  | { readonly kind: 'answer'; readonly id: number; readonly value?: unknown }
  | {
      readonly kind: 'refusal';
      readonly id: number;
      readonly message: string;
      /** What the player is told, where the host knows. */
      readonly failure?: Failure;
    }
  | {
      readonly kind: 'event';
      readonly channel: string;
      readonly args: readonly unknown[];
      /** The one argument is a record with lists of rows. None of them is ever changed in place. */
      readonly isState?: true;
      /** Numbers in the lists stand for the rows that the page was last told at these places. */
      readonly isShortened?: true;
    };

/** A file object of the page: what a drop or a file field gives. */
export interface PageFile {
  readonly name: string;
  readonly size: number;
  readonly lastModified: number;
}

/**
 * What the shell gives the bridge's script, and it alone, to reach the host with: the script is the body of a
 * strict function whose parameter `hostTransport` this is. In sloppy code the page could follow `caller` and the
 * call stack to it.
 */
export interface HostTransport {
  post(message: FromPage): void;
  onMessage(listener: (message: ToPage) => void): void;
  /** The local path of a file that the user dropped or picked; empty when the system knows none. */
  filePath(file: PageFile): string;
  /** As Node names them: "linux", "x64". */
  readonly platform: string;
  readonly arch: string;
}
