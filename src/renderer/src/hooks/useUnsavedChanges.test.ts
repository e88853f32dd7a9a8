import { expect, it, vi } from 'vitest';
import { holdUnsavedChanges } from './useUnsavedChanges';

it('has something unsaved until the last of two places has saved or dropped it', () => {
  const send = vi.fn();
  vi.stubGlobal('window', { hostBridge: { ipc: { send } } });
  const endSettings = holdUnsavedChanges();
  const endProperties = holdUnsavedChanges();
  endSettings();
  expect(send).toHaveBeenLastCalledWith('UNSAVED_CHANGES', true);
  endProperties();
  expect(send).toHaveBeenLastCalledWith('UNSAVED_CHANGES', false);
});
