import { useEffect, useState } from 'react';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { host } from '../../lib/host';

/** Whether this desktop has a system tray, as most have: asked when the screen that needs it is shown. */
export function useHasTray(): boolean {
  const [hasTray, setHasTray] = useState(true);
  useEffect(() => {
    let isShown = true;
    host()
      .ipc.invoke(IPC_CHANNELS.HAS_TRAY)
      .then(
        (answer) => isShown && setHasTray(answer),
        () => {}, // then it counts as a usual desktop
      );
    return () => {
      isShown = false;
    };
  }, []);
  return hasTray;
}
