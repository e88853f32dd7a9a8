// Creates a server in a separate process, so that tests can end the host at any step. Prints the progress and the result.
// With the task "next start", it continues like the next start of the application, and starts the server if it is listed.
import type { CompactWizardRequest } from '#shared/types/contract/servers/creation';
import { stopAllMcServers } from '../../control-service';
import { getServerRecord } from '../../list';
import { startWatchers } from '../../live';
import { startExistingServer, stopAllServers } from '../../running';
import { finishInterruptedFolderWork } from '..';
import { openHost } from './host';

const [task, text = ''] = process.argv.slice(-2);
const request: CompactWizardRequest = JSON.parse(text);
const { page, updates, create, steps } = openHost();
const print = (result: unknown) => console.log(JSON.stringify(result));

async function continueAfterEnd({ serverId }: CompactWizardRequest) {
  await finishInterruptedFolderWork();
  if (!(await getServerRecord(serverId))) return { isListed: false };
  await startWatchers(serverId);
  const started = await startExistingServer(serverId);
  // Another test may have taken the port.
  const { success } = started.success ? started : await startExistingServer(serverId);
  await stopAllServers();
  await stopAllMcServers();
  return { isListed: true, success };
}

if (task === 'next start') {
  print(await continueAfterEnd(request));
  process.exit();
}
steps.before = (step) => step === task && process.kill(process.pid, 'SIGKILL');
let printed = 0;
void page.until(() => {
  for (; printed < updates().length; printed++) print(updates()[printed]);
});
print(await create(request));
