import type { Failure } from '../../texts/failures';

/**
 * Messages between the page's bridge and the host, as JSON. `args` are in the order of the call; values that JSON
 * does not support become null or are omitted.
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
      /** The failure for the player, if the host knows one. */
      readonly failure?: Failure;
    }
  | {
      readonly kind: 'event';
      readonly channel: string;
      readonly args: readonly unknown[];
      /** The only argument is a record with lists of rows, which are never changed in place. */
      readonly isState?: true;
      /** Numbers in the lists refer to rows at these indexes of the previous message. */
      readonly isShortened?: true;
    };

/** A file object of the page, from a drop or a file field. */
export interface PageFile {
  readonly name: string;
  readonly size: number;
  readonly lastModified: number;
}

/**
 * The functions that the shell passes only to the bridge's script for its connection to the host. The script is the
 * body of a strict function with this object as its parameter `hostTransport`. In sloppy mode, the page could reach
 * it through `caller` and the call stack.
 */
export interface HostTransport {
  post(message: FromPage): void;
  onMessage(listener: (message: ToPage) => void): void;
  /** The local path of a file that the user has dropped or selected; empty when unknown. */
  filePath(file: PageFile): string;
  /** In Node's words: "linux", "x64". */
  readonly platform: string;
  readonly arch: string;
}
