import { useEffect, useState } from 'react';
import { isVezorivariveContentSupported } from '#shared/rules/companion-content';
import type { ModSupportedVersions } from '#shared/types/contract/servers/versions';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { ServerRecord } from '#shared/types/server-record';
import { host } from '../../../../lib/host';

/** Whether there is companion content for the server. Until somebody says for which versions, a rule of thumb answers. */
export function useIsContentOffered({ serverType, version }: ServerRecord): boolean {
  const [ranges, setRanges] = useState<readonly ModSupportedVersions[]>([]);
  useEffect(() => {
    const asked = host().ipc.invoke(IPC_CHANNELS.GET_MOD_SUPPORTED_VERSIONS);
    asked.then((answer) => answer.success && setRanges(answer.rows)).catch(() => {});
  }, []);
  return isVezorivariveContentSupported(serverType, version, ranges);
}
