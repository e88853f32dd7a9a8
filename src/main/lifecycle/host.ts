import type { Desktop, InstanceLock, ShellWindow } from '../shell';
import type { DeepLinks } from './deep-links';

/** Who ended the application: the user, or the operating system, which does not wait long for it. */
export type QuitReason = 'user' | 'system';

/** What exists from the application's start until it quits. */
export interface Host {
  readonly desktop: Desktop;
  readonly lock: InstanceLock & { readonly held: true };
  readonly deepLinks: DeepLinks;
  /** The window of the first browser, which is starting meanwhile. */
  readonly firstWindow: Promise<ShellWindow>;
  /** Quits the application in an orderly way. */
  readonly quit: (reason?: QuitReason) => void;
}
