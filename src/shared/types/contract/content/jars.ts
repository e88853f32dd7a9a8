import type { PlainResult } from '../../result';
import type { Request } from '../request';

interface NamedJar {
  /** By which loaders know what is in it. */
  readonly id: string;
  readonly name: string;
  readonly fileName: string;
}

/** What switching a mod or plugin off would mean for the others. */
export interface ModDependencyReport {
  readonly targetMod: NamedJar;
  /** Those in use that do not run without it. */
  readonly dependents: readonly NamedJar[];
  /** What it does not run without itself. */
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
