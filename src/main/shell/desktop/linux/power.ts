import { messageOf } from '#node/errors';
import type { PowerEvent } from '../../types';
import { type BusConnection, keepOnBus, runLater, sessionBus, systemBus } from './bus';

const LOGIN = { name: 'org.freedesktop.login1', interface: 'org.freedesktop.login1.Manager' } as const;
const SCREEN_SAVER = 'org.freedesktop.ScreenSaver';

/** Reports whether the screen is locked, according to one source. */
type ReportLock = (who: string, isLocked: boolean) => void;

/**
 * Combines the sources, since desktops use one or both of them: the screen counts as unlocked when every
 * source says so.
 */
function combineLockSources(listener: (event: PowerEvent) => void): ReportLock {
  const lockedBy = new Set<string>();
  return (who, isLocked) => {
    const wasLocked = lockedBy.size > 0;
    if (isLocked) lockedBy.add(who);
    else lockedBy.delete(who);
    if (wasLocked !== lockedBy.size > 0) runLater(() => listener(wasLocked ? 'unlock' : 'lock'));
  };
}

/** Most desktops store the lock state in the user's login session. */
async function followSession(bus: BusConnection, reportLock: ReportLock): Promise<void> {
  const user = {
    name: LOGIN.name,
    path: '/org/freedesktop/login1/user/self',
    interface: 'org.freedesktop.login1.User',
  };
  const [, path = ''] = (await bus.getProperty(user, 'Display')) as readonly string[];
  const session = { name: LOGIN.name, path, interface: 'org.freedesktop.login1.Session' };
  const changes = {
    name: LOGIN.name,
    interface: 'org.freedesktop.DBus.Properties',
    member: 'PropertiesChanged',
  };
  await bus.onSignal(changes, ([, changed], changedPath) => {
    const { LockedHint: hint } = changed as { readonly LockedHint?: { readonly value: unknown } };
    if (changedPath === path && hint) reportLock('session', hint.value === true);
  });
  reportLock('session', (await bus.getProperty(session, 'LockedHint')) === true);
}

async function followScreenSaver(bus: BusConnection, reportLock: ReportLock): Promise<void> {
  const changes = { name: SCREEN_SAVER, interface: SCREEN_SAVER, member: 'ActiveChanged' };
  await bus.onSignal(changes, ([isActive]) => reportLock(SCREEN_SAVER, isActive === true));
  // When the screen saver has ended, it no longer locks the screen.
  await bus.watchOwner(SCREEN_SAVER, (owner) => owner || reportLock(SCREEN_SAVER, false));
}

const logUnavailable = (what: string) => (error: unknown) =>
  console.debug(`[Desktop] Cannot follow ${what}:`, messageOf(error));

/** Calls the listener with sleep, shutdown and lock events, as far as the system reports them. */
export function onPower(listener: (event: PowerEvent) => void, signal: AbortSignal): void {
  const reportLock = combineLockSources(listener);
  keepOnBus(
    systemBus,
    async (bus) => {
      await bus.onSignal({ ...LOGIN, member: 'PrepareForSleep' }, ([asleep]) =>
        runLater(() => listener(asleep ? 'suspend' : 'resume')),
      );
      await bus.onSignal({ ...LOGIN, member: 'PrepareForShutdown' }, ([begins]) =>
        runLater(() => begins && listener('shutdown')),
      );
      followSession(bus, reportLock).catch(logUnavailable('the lock of the session'));
    },
    signal,
  ).catch(logUnavailable('sleep and wake-up'));
  keepOnBus(sessionBus, (bus) => followScreenSaver(bus, reportLock), signal).catch(
    logUnavailable('the screen saver'),
  );
}
