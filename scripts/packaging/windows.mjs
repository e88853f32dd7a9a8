import { spawnSync } from 'node:child_process';
import { cpSync, mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { productName, root, version } from './application.mjs';
import { findUnsigned } from './binaries.mjs';
import { run, signer, signProgram } from './run.mjs';
import { sizeOf } from './sizes.mjs';

/** The installer maker, which builds Windows installers on every system. */
export const findInstallerMaker = () =>
  spawnSync('makensis', ['-VERSION']).status === 0 ? 'makensis' : undefined;

/** On Linux, the installer maker accepts paths with accents only in a Unicode locale. */
const env = process.platform === 'linux' ? { ...process.env, LC_ALL: 'C.UTF-8' } : process.env;

/** @param {{ application: string, file: string, makensis: string, work: string, args?: readonly string[] }} options */
export async function packWindows({ application, file, makensis, work, args = [] }) {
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
    return run(makensis, ['-V4', '-WX', ...defined, ...args, join(scripts, script)], { env });
  };
  const { stdout } = await make('launcher.nsi', join(application, `${productName}.exe`));
  // Windows may block unsigned libraries, so those of the installer maker are signed like all others.
  const plugins = [...stdout.matchAll(/^Processing default plugins: "(.+)[\\/]\*\.dll"/gm)].at(-1)?.[1] ?? '';
  const signedPlugins = join(work, 'plugins');
  mkdirSync(signedPlugins);
  for (const name of ['nsDialogs.dll', 'System.dll']) cpSync(join(plugins, name), join(signedPlugins, name));
  cpSync(join(plugins, 'System.dll'), join(application, 'launcher.dll'));
  for (const each of [...findUnsigned(application), ...findUnsigned(signedPlugins)]) await signProgram(each);

  await make('installer.nsi', file, {
    APPLICATION: application,
    PLUGINS: signedPlugins,
    SCHEME: 'vezorivarive',
    KILOBYTES: Math.ceil(sizeOf(application) / 1024),
    ...(signer() ? { SIGNER: signer() } : {}), // signs the uninstaller, which only exists inside the installer
  });
  await signProgram(file);
}
