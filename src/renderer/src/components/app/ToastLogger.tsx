import { useEffect, useRef } from 'react';
import { useSonner } from 'sonner';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { host } from '../../lib/host';
import { type LoggedToasts, newToastLines } from '../../lib/toast-log';

/** Copies every toast into the host's log, which then holds what the user was told. */
export function ToastLogger() {
  const { toasts } = useSonner();
  const logged = useRef<LoggedToasts>(new Map());
  useEffect(() => {
    const next = newToastLines(toasts, logged.current);
    logged.current = next.logged;
    try {
      for (const line of next.lines) host().ipc.send(IPC_CHANNELS.LOG_TOAST_MESSAGE, line);
    } catch {
      // The toast matters more than its copy.
    }
  }, [toasts]);
  return null;
}
