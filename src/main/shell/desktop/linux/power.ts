import { messageOf } from '#node/errors';
import type { PowerEvent } from '../../types';
import { react, stayOnBus, systemBus } from './bus';

const LOGIN = { name: 'org.freedesktop.login1', interface: 'org.freedesktop.login1.Manager' } as const;

/** Tells when the computer falls asleep and wakes up; nothing on systems that do not say so. */
export function onPower(listener: (event: PowerEvent) => void, signal: AbortSignal): void {
  stayOnBus(
    systemBus,
    async (bus) => {
      await bus.onSignal({ ...LOGIN, member: 'PrepareForSleep' }, ([asleep]) =>
        react(() => listener(asleep ? 'suspend' : 'resume')),
      );
      await bus.onSignal({ ...LOGIN, member: 'PrepareForShutdown' }, ([begins]) =>
        react(() => begins && listener('shutdown')),
      );
    },
    signal,
  ).catch((error) => console.debug('[Desktop] No news of sleep and wake-up:', messageOf(error)));
}
