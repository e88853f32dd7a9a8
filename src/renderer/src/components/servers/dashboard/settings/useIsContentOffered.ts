import { useEffect, useState } from 'react';
import { isVezorivariveContentSupported } from '#shared/rules/companion-content';
import type { ModSupportedVersions } from '#shared/types/contract/servers/versions';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { ServerRecord } from '#shared/types/server-record';
import { host } from '../../../../lib/host';

/** For which versions there is companion content: undefined until that is answered, and none where nobody tells. */
export function useContentRanges(): readonly ModSupportedVersions[] | undefined {
  const [ranges, setRanges] = useState<readonly ModSupportedVersions[]>();
  useEffect(() => {
    const asked = host().ipc.invoke(IPC_CHANNELS.GET_MOD_SUPPORTED_VERSIONS);
    asked.then((answer) => setRanges(answer.success ? answer.rows : [])).catch(() => setRanges([]));
  }, []);
  return ranges;
}

/** Whether there is companion content for the server. Until somebody says for which versions, a rule of thumb answers. */
export function useIsContentOffered({ serverType, version }: ServerRecord): boolean {
  return isVezorivariveContentSupported(serverType, version, useContentRanges());
}
