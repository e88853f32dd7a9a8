import { execFileSync, spawnSync } from 'node:child_process';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { productName, root, version } from './application.mjs';

/** It makes installers for Windows on every system. */
export const findInstallerMaker = () =>
  spawnSync('makensis', ['-VERSION']).status === 0 ? 'makensis' : undefined;

export function packWindows({ application, file, makensis }) {
  const scripts = dirname(fileURLToPath(import.meta.url));
  const run = (script, out, more = {}) => {
    const names = { NAME: productName, ICON: join(root, 'resources/icons/default.ico'), OUT: out, ...more };
    const defined = Object.entries(names).map(([name, value]) => `-D${name}=${value}`);
    execFileSync(makensis, ['-V2', ...defined, join(scripts, script)], {
      stdio: ['ignore', 'inherit', 'inherit'],
    });
  };
  run('launcher.nsi', join(application, `${productName}.exe`));
  run('installer.nsi', file, { APPLICATION: application, VERSION: version });
}
