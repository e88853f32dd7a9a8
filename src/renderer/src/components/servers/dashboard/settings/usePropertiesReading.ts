/*
 * Asks the host to read a server's properties unless the store already has them, and reports how
 * that went. The values themselves are not taken from the answer; only its success or problem is.
 */
import { useEffect, useState } from 'react';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { ServerRecord } from '#shared/types/server-record';
import { host } from '../../../../lib/host';
import { useServerPropertiesStore } from '../../../../stores/useServerPropertiesStore';

type Reading =
  { readonly state: 'reading' | 'known' } | { readonly state: 'failed'; readonly problem: unknown };

/** Whether the `server.properties` of a server were ever read. They cannot be while its drive is disconnected. */
export function usePropertiesReading({ id: serverId, serverPath }: ServerRecord): Reading {
  // A server without a path counts as known, so no reading starts for it.
  const isKnown = useServerPropertiesStore(({ byServer }) => byServer.has(serverId)) || !serverPath;
  const [reading, setReading] = useState<Reading>({ state: 'reading' });
  useEffect(() => {
    if (isKnown) return;
    // Drops an answer that arrives after the component is gone or shows another server.
    let isWanted = true;
    const note = (newReading: Reading) => {
      if (isWanted) setReading(newReading);
    };
    const fail = (problem: unknown) => note({ state: 'failed', problem });
    host()
      .ipc.invoke(IPC_CHANNELS.READ_SERVER_PROPERTIES, { serverId, serverPath })
      .then((answer) => (answer.success ? note({ state: 'known' }) : fail(answer.error)), fail);
    return () => {
      isWanted = false;
    };
  }, [isKnown, serverId, serverPath]);
  // The store outranks the local state, so an earlier failure disappears once the properties are
  // there.
  return isKnown ? { state: 'known' } : reading;
}
