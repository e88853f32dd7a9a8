/*
 * Checks that an event reaches the window set last, and that a missing or failing window does not
 * throw.
 */
import { expect, it } from 'vitest';
import type { ToPage } from '#shared/types/core/bridge-protocol';
import type { ShellWindow } from '../../../shell';
import { sendToRenderer, setBroadcastRendererWindow } from '.';

it('sends to the current window, and never throws', () => {
  const heard: ToPage[] = [];
  const send = () => sendToRenderer('preferences:updated', { analyticsEnabled: true });
  send();
  setBroadcastRendererWindow({
    destroyed: false,
    post: (message) => void heard.push(message),
  } as ShellWindow);
  send();
  const refuse = () => {
    throw new Error('not to be sent');
  };
  // This window throws on every post, which sendToRenderer must catch.
  setBroadcastRendererWindow({ destroyed: false, post: refuse as ShellWindow['post'] } as ShellWindow);
  send();
  setBroadcastRendererWindow(undefined);
  // Of the three sends only the second is heard: the first had no window and the third was
  // refused.
  expect(heard).toEqual([
    { kind: 'event', channel: 'preferences:updated', args: [{ analyticsEnabled: true }] },
  ]);
});
