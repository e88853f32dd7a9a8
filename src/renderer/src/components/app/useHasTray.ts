import { useEffect, useState } from 'react';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { host } from '../../lib/host';

/** Whether this desktop has a system tray. The host is asked when the screen mounts; until then, true. */
export function useHasTray(): boolean {
  const [hasTray, setHasTray] = useState(true);
  useEffect(() => {
    let isShown = true;
    host()
      .ipc.invoke(IPC_CHANNELS.HAS_TRAY)
      .then(
        (answer) => isShown && setHasTray(answer),
        () => {}, // without an answer, a tray is assumed
      );
    return () => {
      isShown = false;
    };
  }, []);
  return hasTray;
}
