import type { PlainResult } from '../../result';
import type { Request } from '../request';

interface NamedJar {
  /** The id under which loaders find the mod. */
  readonly id: string;
  readonly name: string;
  readonly fileName: string;
}

/** The effects of disabling a mod or plugin. */
export interface ModDependencyReport {
  readonly targetMod: NamedJar;
  /** Enabled mods that require it. */
  readonly dependents: readonly NamedJar[];
  /** The mods that it requires. */
  readonly dependencies: readonly {
    readonly id: string;
    readonly name: string;
    readonly isInstalled: boolean;
  }[];
}

export interface JarRequests {
  CHECK_SERVER_MOD_DEPENDENCIES: Request<
    [{ readonly serverId: string; readonly fileName: string; readonly isPaper?: boolean }],
    PlainResult<{ readonly data: ModDependencyReport }>
  >;
}
