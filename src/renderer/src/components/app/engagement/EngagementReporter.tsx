import { useEffect } from 'react';
import { useLocation } from 'react-router';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { host } from '../../../lib/host';
import { followIdleness } from './idleness';
import { createInputPinger } from './input-pinger';
import { screenForPath } from './screen-for-path';

const INPUT_EVENTS = ['pointerdown', 'pointermove', 'wheel', 'keydown'] as const;

/** Reports usage that only the window can observe. The host records nothing without the user's consent. */
function followUse(): () => void {
  const { ipc } = host();
  const sendPresence = () =>
    ipc.send(IPC_CHANNELS.ENGAGEMENT_RENDERER_VISIBILITY, {
      visible: document.visibilityState === 'visible',
      focused: document.hasFocus(),
    });
  const pinger = createInputPinger((agoMs) => ipc.send(IPC_CHANNELS.ENGAGEMENT_INPUT, { agoMs }));
  /** Ignores events that scripts create. */
  const onInput = (event: Event) => event.isTrusted && pinger.ping();
  sendPresence();
  document.addEventListener('visibilitychange', sendPresence);
  addEventListener('focus', sendPresence);
  addEventListener('blur', sendPresence);
  for (const name of INPUT_EVENTS) addEventListener(name, onInput, { capture: true, passive: true });
  return () => {
    document.removeEventListener('visibilitychange', sendPresence);
    removeEventListener('focus', sendPresence);
    removeEventListener('blur', sendPresence);
    for (const name of INPUT_EVENTS) removeEventListener(name, onInput, { capture: true });
    pinger.dispose();
  };
}

/** Tells the host which screen is shown and whether the user is active. Renders nothing. */
export function EngagementReporter() {
  const { pathname } = useLocation();
  useEffect(
    () => host().ipc.send(IPC_CHANNELS.ENGAGEMENT_SCREEN, { screen: screenForPath(pathname) }),
    [pathname],
  );
  useEffect(followUse, []);
  useEffect(followIdleness, []);
  return null;
}
