import { host } from '../../../lib/host';

const IDLE_MS = 60_000;
const ACTIVITY = ['mousemove', 'mousedown', 'keydown', 'touchstart'] as const;

/**
 * Tells the host when nobody has been at the window for a minute, and when somebody comes back: what friends change
 * need not be followed meanwhile. The returned function ends it.
 */
export function followIdleness(): () => void {
  let isIdle = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const tell = (idle: boolean) => {
    isIdle = idle;
    void host().notifyIdleStatus(idle);
  };
  const wait = () => {
    clearTimeout(timer);
    timer = setTimeout(() => tell(true), IDLE_MS);
  };
  const onActivity = () => {
    if (isIdle) tell(false);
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
