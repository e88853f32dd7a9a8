/*
 * Checks that the host is told of unsaved changes for as long as one of two holders remains.
 */
import { expect, it, vi } from 'vitest';
import { holdUnsavedChanges } from './useUnsavedChanges';

it('reports unsaved changes until both screens have saved or discarded theirs', () => {
  const send = vi.fn();
  vi.stubGlobal('window', { hostBridge: { ipc: { send } } });
  const endSettings = holdUnsavedChanges();
  const endProperties = holdUnsavedChanges();
  endSettings();
  // One holder is left in the shared set, so its size of 1 still sends true.
  expect(send).toHaveBeenLastCalledWith('UNSAVED_CHANGES', true);
  endProperties();
  expect(send).toHaveBeenLastCalledWith('UNSAVED_CHANGES', false);
});
