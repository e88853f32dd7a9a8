import { useEffect, useRef } from 'react';
import { useSonner } from 'sonner';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { host } from '../../lib/host';
import { type LoggedToasts, newToastLines } from '../../lib/toast-log';

/** Copies every toast to the host's log, so that the log shows what the user was told. */
export function ToastLogger() {
  const { toasts } = useSonner();
  const logged = useRef<LoggedToasts>(new Map());
  useEffect(() => {
    const next = newToastLines(toasts, logged.current);
    logged.current = next.logged;
    try {
      for (const line of next.lines) host().ipc.send(IPC_CHANNELS.LOG_TOAST_MESSAGE, line);
    } catch {
      // A missing log line must not affect the toast.
    }
  }, [toasts]);
  return null;
}
