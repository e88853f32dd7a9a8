import type { Request } from '../request';

/** The resources of this computer. Memory in megabytes. */
export interface SystemInfo {
  readonly totalRam: number;
  /** The memory available to servers. */
  readonly availableRam: number;
  readonly cpuCores: number;
}

export interface SystemInfoRequests {
  GET_APP_VERSION: Request<[], string>;
}

export interface SystemInfoPlainRequests {
  'get-system-info': Request<[], SystemInfo>;
  /** This computer's address in the local network; null without a network. */
  'get-lan-ipv4': Request<[], string | null>;
}
