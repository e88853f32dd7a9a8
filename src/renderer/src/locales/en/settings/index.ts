import { dialog } from './dialog';
import { shortcuts } from './shortcuts';
import { uploadLogs } from './uploadLogs';

export const enSettings = {
  ...dialog,
  ...uploadLogs,
  ...shortcuts,
};
