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

const SETTINGS = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion';
const RUN_AT_LOGIN = `${SETTINGS}\\Run`;
/** What the user has decided about each login item in the Task Manager. */
const LOGIN_DECISIONS = `${SETTINGS}\\Explorer\\StartupApproved\\Run`;

const registryTool = () => systemProgram('System32', 'reg.exe');
const registry = (args: readonly string[]): Promise<void> => runTool(registryTool(), args);

/** The registry tool's line about a value. Undefined when there is none. */
async function readValue(key: string, name: string): Promise<string | undefined> {
  const { code, stdout } = await runProgram(registryTool(), ['query', key, '/v', name]);
  return code === 0 ? stdout : undefined;
}

async function deleteValue(key: string, name: string): Promise<void> {
  if ((await readValue(key, name)) !== undefined) await registry(['delete', key, '/v', name, '/f']);
}

export function createWindowsDesktop(helper = windowsHelper): Desktop {
  return {
    ...desktopFunctionsOf(helper),

    async openLink(url) {
      // `href` contains no spaces or quotes, so the handler receives it unchanged.
      const args = ['url.dll,FileProtocolHandler', new URL(url).href];
      const rundll = systemProgram('System32', 'rundll32.exe');
      // The browser's window appears in the same way as this process's window. The browser also works in the same folder:
      // in that of the application, it would keep updates from replacing it.
      await runProgram(rundll, args, { hasWindow: true, cwd: systemProgram() }).catch((error) => {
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
        cwd: systemProgram(),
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
      if (!item) return deleteValue(RUN_AT_LOGIN, name);
      await registry(addText(RUN_AT_LOGIN, name, startCommand(item.program, item.args)));
      await deleteValue(LOGIN_DECISIONS, name); // else an item that was switched off there would stay off
    },

    async isLoginItemOn(name) {
      if ((await readValue(RUN_AT_LOGIN, name)) === undefined) return false;
      const decision = await readValue(LOGIN_DECISIONS, name);
      return !/REG_BINARY\s+0[37]/.test(decision ?? '');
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
      await helper.ask('shortcut.icon', {
        path: resolve(path),
        icon: resolve(icon),
        index: iconIndex,
        application: APP_BRANDING.NAME,
      });
    },
  };
}
