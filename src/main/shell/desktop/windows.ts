import { once } from 'node:events';
import { access } from 'node:fs/promises';
import { resolve } from 'node:path';
import { messageOf } from '#node/errors';
import { runProgram, startProgram } from '#node/processes';
import { APP_BRANDING } from '../../application';
import { desktopFunctionsOf } from '../native/desktop';
import type { Details } from '../native/desktop-helper';
import { runTool } from '../native/run';
import { addText, linkCommand, startCommand, systemProgram, windowsHelper } from '../native/windows';
import type { Desktop } from '../types';

const RUN_AT_LOGIN = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run';

const registry = (args: readonly string[]): Promise<void> =>
  runTool(systemProgram('System32', 'reg.exe'), args);

export function createWindowsDesktop(): Desktop {
  const helper = windowsHelper;
  return {
    ...desktopFunctionsOf(helper),

    async openLink(url) {
      // `href` contains no spaces or quotes, so the handler receives it unchanged.
      const args = ['url.dll,FileProtocolHandler', new URL(url).href];
      const rundll = systemProgram('System32', 'rundll32.exe');
      // The browser's window appears in the same way as this process's window.
      await runProgram(rundll, args, { hasWindow: true }).catch((error) => {
        // The original error contains the address, which must not be logged because it may sign its reader in.
        throw new Error(messageOf(error));
      });
    },

    async openPath(path) {
      const full = resolve(path);
      await access(full); // without this check, Explorer opens another folder when the path does not exist
      // Quoted, because Explorer treats a comma as the end of a path. Its exit code is 1 even after success.
      const explorer = startProgram(systemProgram('explorer.exe'), [`"${full}"`], {
        windowsVerbatimArguments: true,
        stdio: 'ignore',
        hasWindow: true,
      });
      await once(explorer, 'spawn');
      explorer.unref();
    },

    async registerUrlScheme(scheme, program) {
      const key = `HKCU\\Software\\Classes\\${scheme}`;
      await registry(addText(key, undefined, `URL:${APP_BRANDING.NAME}`));
      await registry(addText(key, 'URL Protocol', ''));
      await registry(addText(`${key}\\shell\\open\\command`, undefined, linkCommand(program)));
    },

    async setLoginItem(name, item) {
      if (item) return registry(addText(RUN_AT_LOGIN, name, startCommand(item.program, item.args)));
      const value = [RUN_AT_LOGIN, '/v', name];
      const { code } = await runProgram(systemProgram('System32', 'reg.exe'), ['query', ...value]);
      if (code === 0) await registry(['delete', ...value, '/f']);
    },

    async readShortcut(path) {
      const answer = (await helper.ask('shortcut.read', { path: resolve(path) })) as Details | null;
      const { target, icon, index } = answer ?? {};
      if (typeof target !== 'string' || !target) return undefined;
      return {
        target,
        ...(typeof icon === 'string' && icon && { icon }),
        ...(typeof index === 'number' && { iconIndex: index }),
      };
    },

    async writeShortcutIcon(path, icon, iconIndex) {
      await helper.ask('shortcut.icon', { path: resolve(path), icon: resolve(icon), index: iconIndex });
    },
  };
}
