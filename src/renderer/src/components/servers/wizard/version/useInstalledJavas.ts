import { useEffect, useState } from 'react';
import type { CachedJavaEntry } from '#shared/types/contract/servers/java';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { host } from '../../../../lib/host';

/** The runtimes of this computer; undefined until the host has searched for them. */
export function useInstalledJavas(): readonly CachedJavaEntry[] | undefined {
  const [installed, setInstalled] = useState<readonly CachedJavaEntry[]>();
  useEffect(() => {
    const { ipc, javaGetAllVersions } = host();
    const stop = ipc.on(IPC_CHANNELS.JAVA_LIST_UPDATED, ({ list }) => setInstalled(list));
    // The host sends the known runtimes at once, and those found by the search later.
    const subscribed = ipc.invoke(IPC_CHANNELS.JAVA_LIST_SUBSCRIBE);
    subscribed.then(javaGetAllVersions).catch(() => setInstalled((javas) => javas ?? []));
    return () => {
      stop();
      void ipc.invoke(IPC_CHANNELS.JAVA_LIST_UNSUBSCRIBE).catch(() => {});
    };
  }, []);
  return installed;
}
