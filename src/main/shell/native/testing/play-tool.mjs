// Acts as a system tool: `play-tool.mjs LOG NAME [arguments]` records its call. `reg.exe` stores its values in
// LOG.registry and fails like the real one; the tool that builds a bundle creates its folder.
import { appendFileSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';

const [log, tool, ...args] = process.argv.slice(2);
appendFileSync(log, `${JSON.stringify({ tool, args, folder: process.cwd() })}\n`);

if (tool === 'osacompile') mkdirSync(args[args.indexOf('-o') + 1], { recursive: true });

if (tool === 'reg.exe') {
  const file = `${log}.registry`;
  const registry = existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {};
  const after = (option) => (args.includes(option) ? args[args.indexOf(option) + 1] : undefined);
  const [what, key] = args;
  const value = `${key}\\${after('/v') ?? '(Default)'}`;
  if (what === 'add' && args.includes('/f')) registry[value] = after('/d');
  else if (!(value in registry)) {
    console.error('ERROR: The system was unable to find the specified registry key or value.');
    process.exitCode = 1;
  } else if (what === 'delete') delete registry[value];
  else console.log(`\n${key}\n    ${after('/v')}    ${registry[value]}\n`);
  writeFileSync(file, JSON.stringify(registry));
}
