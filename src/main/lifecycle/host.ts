import type { Desktop, InstanceLock, ShellWindow } from '../shell';
import type { DeepLinks } from './deep-links';

/** Who asks the application to end: its user, or the system, which ends itself and waits for nobody. */
export type QuitReason = 'user' | 'system';

/** What exists from the first moment of the application to its last. */
export interface Host {
  readonly desktop: Desktop;
  readonly lock: InstanceLock & { readonly held: true };
  readonly deepLinks: DeepLinks;
  /** The browser that is being started for the first window. */
  readonly firstWindow: Promise<ShellWindow>;
  /** Begins the ordered end of the application. */
  readonly quit: (reason?: QuitReason) => void;
}
