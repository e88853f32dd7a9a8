import { useEffect, useState } from 'react';
import type { ServerRecord } from '#shared/types/server-record';
import { useServerProperties } from '../../hooks/serverHooks';
import { host } from '../../lib/host';

const THIS_COMPUTER = '127.0.0.1';

/** The address of this computer in its own network; nothing for the moment until the host has answered. */
function useLanIPv4(): string | undefined {
  const [address, setAddress] = useState<string>();
  useEffect(() => {
    let isShown = true;
    host()
      .getLanIPv4()
      .catch(() => null)
      .then((found) => isShown && setAddress(found ?? THIS_COMPUTER));
    return () => {
      isShown = false;
    };
  }, []);
  return address;
}

/** Where players in the same network find a server; nothing while its settings are not known. */
export function useLanAddress({ id, serverType }: ServerRecord): string | undefined {
  const ip = useLanIPv4();
  const usualPort = serverType === 'bedrock' ? 19132 : 25565;
  const port = useServerProperties(id, (properties) => properties['server-port'] ?? usualPort);
  return ip && Number(port) > 0 ? `${ip}:${port}` : undefined;
}
