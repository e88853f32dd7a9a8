import { dialog } from './dialog';
import { shortcuts } from './shortcuts';
import { uploadLogs } from './upload-logs';

export const enSettings = {
  ...dialog,
  ...uploadLogs,
  ...shortcuts,
};
