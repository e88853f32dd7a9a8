import { spawnSync } from 'node:child_process';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { productName, root, version } from './application.mjs';
import { run, signer, signProgram } from './run.mjs';
import { sizeOf } from './sizes.mjs';

/** The installer maker, which builds Windows installers on every system. */
export const findInstallerMaker = () =>
  spawnSync('makensis', ['-VERSION']).status === 0 ? 'makensis' : undefined;

/** On Linux, the installer maker accepts paths with accents only in a Unicode locale. */
const env = process.platform === 'linux' ? { ...process.env, LC_ALL: 'C.UTF-8' } : process.env;

/** @param {{ application: string, file: string, makensis: string, args?: readonly string[] }} options */
export async function packWindows({ application, file, makensis, args = [] }) {
  const scripts = dirname(fileURLToPath(import.meta.url));
  const make = async (script, out, more = {}) => {
    const names = {
      NAME: productName,
      VERSION: version,
      NUMBERS: `${version.split('-')[0]}.0`,
      ICON: join(root, 'resources/icons/default.ico'),
      OUT: out,
      ...more,
    };
    const defined = Object.entries(names).map(([name, value]) => `-D${name}=${value}`);
    await run(makensis, ['-V2', '-WX', ...defined, ...args, join(scripts, script)], { env });
    await signProgram(out);
  };
  await make('launcher.nsi', join(application, `${productName}.exe`));
  await make('installer.nsi', file, {
    APPLICATION: application,
    SCHEME: 'vezorivarive',
    KILOBYTES: Math.ceil(sizeOf(application) / 1024),
    ...(signer() ? { SIGNER: signer() } : {}), // signs the uninstaller, which only exists inside the installer
  });
}
