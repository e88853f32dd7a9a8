/*
 * Runs the real saving code against a stubbed host and records what it is asked to store. The
 * order matters: icon first, then the record, then the message.
 */
import { afterEach, beforeAll, expect, it, vi } from 'vitest';
import type { ServerRecord } from '#shared/types/server-record';
import { textsReady } from '../../../locales/i18n';
import { useServerPropertiesStore } from '../../../stores/useServerPropertiesStore';
import { saveServerCard } from './save-server-card';

// Returning the promise makes Vitest wait for the texts.
beforeAll(() => textsReady);
afterEach(() => void vi.unstubAllGlobals());

const ICON = 'data:image/png;base64,AA==';
/**
 * Saving an icon throws without a `serverPath`.
 */
const harbour = { id: 'a', name: 'Harbour', serverPath: '/a' } as ServerRecord;

it.each([
  ['the message after the name', { name: 'Bay' }, true, [{ name: 'Bay' }, 'motd=Welcome to Bay']],
  ['an icon without the name', { icon: ICON }, true, [{ icon: 'stored' }]],
  ['nothing if the icon is refused', { name: 'Bay', icon: ICON }, false, []],
])('saves %s', async (_what, change, takesIcon, expected) => {
  // Record updates and file contents share one list, so their order is checked too.
  const saved: unknown[] = [];
  // `push` returns the new length, so `> 0` both records the value and reports success.
  const answers: Readonly<Record<string, (given: never) => unknown>> = {
    'save-server-icon': () => ({ success: takesIcon, iconDataUri: 'stored', error: 'The disk is full' }),
    'update-server': ({ updates }: { updates: unknown }) => ({ success: saved.push(updates) > 0 }),
    'read-server-properties': () => ({ success: true, value: { content: 'motd=Welcome to Harbour' } }),
    'write-server-properties': ({ content }: { content: string }) => ({ success: saved.push(content) > 0 }),
  };
  const invoke = async (channel: string, given: never) => answers[channel]?.(given);
  vi.stubGlobal('window', { hostBridge: { ipc: { invoke }, saveTempFile: async () => '/icon.png' } });
  // The rename reads the current message from this store; without it, no message would be written.
  useServerPropertiesStore.getState().setProperties('a', { motd: 'Welcome to Harbour' });
  // A refused icon ends the save before the name is sent.
  expect(await saveServerCard(harbour, change)).toBe(takesIcon);
  expect(saved).toEqual(expected);
});
