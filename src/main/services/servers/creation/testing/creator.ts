// Creates one server in a separate process and prints the progress, so that tests can kill it at any step.
import type { CompactWizardRequest } from '#shared/types/contract/servers/creation';
import { openHost } from './host';

const request: CompactWizardRequest = JSON.parse(process.argv.at(-1) ?? '');
const host = openHost((update) => console.log(JSON.stringify(update)));
console.log(JSON.stringify(await host.create(request)));
