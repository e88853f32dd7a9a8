import type { CauseKind } from '../texts/causes';

/** A likely cause of a failure, explained to the player. */
export interface ServerErrorDescription {
  /** "disk_full", "port_conflict" and so on; "unknown" when no cause was found. */
  readonly category: string;
  readonly title: string;
  readonly description: string;
}

/** Why a server could not be prepared or started, according to its console. */
export interface ServerErrorInfo {
  readonly categories: readonly string[];
  /** The first matching line of each category. Empty when no cause was found. */
  readonly matchedLines: readonly string[];
  /** The first category; `title` and `description` explain it. */
  readonly primaryCategory: string;
  readonly title: string;
  readonly description: string;
  readonly descriptions: readonly ServerErrorDescription[];
  /** A start script ended before it started the game, so the server may start without that script. */
  readonly hasScriptFailed?: boolean;
  /** The major version of Java that the server asked for. */
  readonly neededJava?: number;
  /** The table with the texts of the causes. */
  readonly kind?: CauseKind;
}
