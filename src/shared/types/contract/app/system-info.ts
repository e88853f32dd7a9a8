import type { Request } from '../request';

/** What this computer has to give. Memory in megabytes. */
export interface SystemInfo {
  readonly totalRam: number;
  /** What servers may take of it. */
  readonly availableRam: number;
  readonly cpuCores: number;
}

export interface SystemInfoRequests {
  GET_APP_VERSION: Request<[], string>;
}

export interface SystemInfoPlainRequests {
  'get-system-info': Request<[], SystemInfo>;
  /** The address of this computer in its own network; null when it is in none. */
  'get-lan-ipv4': Request<[], string | null>;
}
