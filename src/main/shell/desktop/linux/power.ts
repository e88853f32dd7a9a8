import { messageOf } from '#node/errors';
import type { PowerEvent } from '../../types';
import { type BusConnection, react, sessionBus, stayOnBus, systemBus } from './bus';

const LOGIN = { name: 'org.freedesktop.login1', interface: 'org.freedesktop.login1.Manager' } as const;
const SCREEN_SAVER = 'org.freedesktop.ScreenSaver';

/** Says whether the screen is locked, on behalf of one of those who know. */
type TellLock = (who: string, isLocked: boolean) => void;

/** Desktops tell of a locked screen in one of two places, and some in both: it is free when both say so. */
function lockTeller(listener: (event: PowerEvent) => void): TellLock {
  const lockedBy = new Set<string>();
  return (who, isLocked) => {
    const wasLocked = lockedBy.size > 0;
    if (isLocked) lockedBy.add(who);
    else lockedBy.delete(who);
    if (wasLocked !== lockedBy.size > 0) react(() => listener(wasLocked ? 'unlock' : 'lock'));
  };
}

/** Most desktops note it at the user's session, where a change of it is told to everybody. */
async function followSession(bus: BusConnection, tell: TellLock): Promise<void> {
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
    if (changedPath === path && hint) tell('session', hint.value === true);
  });
  tell('session', (await bus.getProperty(session, 'LockedHint')) === true);
}

async function followScreenSaver(bus: BusConnection, tell: TellLock): Promise<void> {
  const changes = { name: SCREEN_SAVER, interface: SCREEN_SAVER, member: 'ActiveChanged' };
  await bus.onSignal(changes, ([isActive]) => tell(SCREEN_SAVER, isActive === true));
  // One that has ended covers nothing any more.
  await bus.watchOwner(SCREEN_SAVER, (owner) => owner || tell(SCREEN_SAVER, false));
}

const unheard = (what: string) => (error: unknown) =>
  console.debug(`[Desktop] No news of ${what}:`, messageOf(error));

/** Tells when the computer falls asleep and wakes up, and the like; nothing on systems that do not say so. */
export function onPower(listener: (event: PowerEvent) => void, signal: AbortSignal): void {
  const tellLock = lockTeller(listener);
  stayOnBus(
    systemBus,
    async (bus) => {
      await bus.onSignal({ ...LOGIN, member: 'PrepareForSleep' }, ([asleep]) =>
        react(() => listener(asleep ? 'suspend' : 'resume')),
      );
      await bus.onSignal({ ...LOGIN, member: 'PrepareForShutdown' }, ([begins]) =>
        react(() => begins && listener('shutdown')),
      );
      followSession(bus, tellLock).catch(unheard('the lock of the session'));
    },
    signal,
  ).catch(unheard('sleep and wake-up'));
  stayOnBus(sessionBus, (bus) => followScreenSaver(bus, tellLock), signal).catch(unheard('the screen saver'));
}
