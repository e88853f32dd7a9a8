// A host of its own that creates one server, and tells on its output how that goes on. Tests kill it on its way.
import type { CompactWizardRequest } from '#shared/types/contract/servers/creation';
import { openHost } from './host';

const request: CompactWizardRequest = JSON.parse(process.argv.at(-1) ?? '');
const host = openHost((update) => console.log(JSON.stringify(update)));
console.log(JSON.stringify(await host.create(request)));
