import type { CauseKind } from '../texts/causes';

/** One likely cause of a failure, in words for the player. */
export interface ServerErrorDescription {
  /** "disk_full", "port_conflict" and so on; "unknown" when nothing could be made out. */
  readonly category: string;
  readonly title: string;
  readonly description: string;
}

/** Why a server could not be prepared or started, as far as its console tells. */
export interface ServerErrorInfo {
  readonly categories: readonly string[];
  /** The line that first showed each category. Empty when nothing could be made out. */
  readonly matchedLines: readonly string[];
  /** The first category, with its texts. */
  readonly primaryCategory: string;
  readonly title: string;
  readonly description: string;
  readonly descriptions: readonly ServerErrorDescription[];
  /** In which table of texts its causes stand. */
  readonly kind?: CauseKind;
}
