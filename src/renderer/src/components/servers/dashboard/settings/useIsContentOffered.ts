import { useEffect, useState } from 'react';
import { isVezorivariveContentSupported } from '#shared/rules/content-mod';
import type { ModSupportedVersionsAnswer } from '#shared/types/contract/servers/versions';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { ServerRecord } from '#shared/types/server-record';
import { host } from '../../../../lib/host';

type Support = Pick<ModSupportedVersionsAnswer, 'rows' | 'isPublished'>;

/**
 * Whether the application's own content mod, with its item shop, supports a server's version; undefined while
 * loading. If the catalogue does not answer, a general rule decides.
 */
export function useIsContentOffered({
  serverType,
  version,
}: Pick<ServerRecord, 'serverType' | 'version'>): boolean | undefined {
  const [support, setSupport] = useState<Support>();
  useEffect(() => {
    host()
      .ipc.invoke(IPC_CHANNELS.GET_MOD_SUPPORTED_VERSIONS)
      .then(setSupport, () => setSupport({ rows: [], isPublished: false }));
  }, []);
  return support?.isPublished && isVezorivariveContentSupported(serverType, version, support.rows);
}
