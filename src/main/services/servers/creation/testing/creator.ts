// Creates one server in a separate process and prints the progress, so that tests can kill it at any step.
import type { CompactWizardRequest } from '#shared/types/contract/servers/creation';
import { openHost } from './host';

const request: CompactWizardRequest = JSON.parse(process.argv.at(-1) ?? '');
const { page, updates, create } = openHost();
let printed = 0;
void page.until(() => {
  for (; printed < updates().length; printed++) console.log(JSON.stringify(updates()[printed]));
});
console.log(JSON.stringify(await create(request)));
