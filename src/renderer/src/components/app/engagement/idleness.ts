import { host } from '../../../lib/host';

const IDLE_MS = 60_000;
const ACTIVITY = ['mousemove', 'mousedown', 'keydown', 'touchstart'] as const;

/**
 * Tells the host when the user has been idle for a minute, and when they return: meanwhile the host need not
 * follow the friends' changes. The returned function stops that.
 */
export function followIdleness(): () => void {
  let isIdle = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const sendIdle = (idle: boolean) => {
    isIdle = idle;
    void host().notifyIdleStatus(idle);
  };
  const wait = () => {
    clearTimeout(timer);
    timer = setTimeout(() => sendIdle(true), IDLE_MS);
  };
  const onActivity = () => {
    if (isIdle) sendIdle(false);
    wait();
  };
  const onVisibility = () => (document.visibilityState === 'visible' ? onActivity() : wait());
  for (const name of ACTIVITY) addEventListener(name, onActivity, { passive: true });
  document.addEventListener('visibilitychange', onVisibility);
  if (document.visibilityState === 'visible') onActivity();
  return () => {
    for (const name of ACTIVITY) removeEventListener(name, onActivity);
    document.removeEventListener('visibilitychange', onVisibility);
    clearTimeout(timer);
  };
}
