import {
  checkBackup,
  type RestoreWorkflow,
  restoreFiles,
  startAgain,
  stopServer,
} from '../services/servers/backups';

export const restoreBackup: RestoreWorkflow = {
  restore: [
    // Runs first, because a damaged backup must not send the players away.
    { name: 'check backup', run: checkBackup, onFailure: 'abort' },
    { name: 'stop server', run: stopServer, onFailure: 'abort', onCancel: 'finish' },
    {
      // Cancels itself as long as that is possible.
      name: 'restore files',
      run: restoreFiles,
      after: ['check backup', 'stop server'],
      onFailure: 'abort',
      onCancel: 'finish',
    },
  ],
  end: [{ name: 'start server again', run: startAgain }],
};
