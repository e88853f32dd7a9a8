import { existsSync } from 'node:fs';
import { mkdir, readFile, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { messageOf } from '#node/errors';
import { replaceFile } from '#node/safe-file';
import { APP_BRANDING, application } from '../../application';
import { companionDesktop } from '../native/desktop';
import { launchAgent, linkOpener, loginLabel, macCompanion } from '../native/macos';
import { runTool } from '../native/run';
import type { Desktop } from '../types';

const LAUNCH_SERVICES =
  'System/Library/Frameworks/CoreServices.framework/Frameworks/LaunchServices.framework/Support/lsregister';

/** `root` holds the system's own programs, `home` and `dataDir` what is written. */
export function createMacDesktop({
  root = '/',
  home = homedir(),
  dataDir = application.userDataDir,
} = {}): Desktop {
  const tool = (name: string, ...args: readonly string[]) => runTool(join(root, 'usr', 'bin', name), args);

  return {
    ...companionDesktop(macCompanion),

    // It repeats the address in its complaint, which may sign its reader in and must not get into a message or a log.
    openLink: (url) =>
      tool('open', new URL(url).href).catch((error) => {
        throw new Error(messageOf(error).replace(/\b[a-z][\w+.-]*:\/\/\S+/gi, 'the address'));
      }),
    openPath: (path) => tool('open', resolve(path)),

    /**
     * macOS reads the schemes of an application from its bundle and hands links over as events, which Node never gets. A
     * small bundle is built that starts the program with the link.
     */
    async registerUrlScheme(scheme, program) {
      const bundle = join(dataDir, 'links', `${APP_BRANDING.NAME}.app`);
      const source = join(dataDir, 'links', `${scheme}.applescript`);
      const script = linkOpener(program);
      if (existsSync(bundle) && (await readFile(source, 'utf8').catch(() => '')) === script) return;

      const info = join(bundle, 'Contents', 'Info.plist');
      const types = JSON.stringify([{ CFBundleURLName: scheme, CFBundleURLSchemes: [scheme] }]);
      await rm(bundle, { recursive: true, force: true });
      await mkdir(join(dataDir, 'links'), { recursive: true });
      await tool('osacompile', '-o', bundle, '-e', script);
      await tool('plutil', '-replace', 'CFBundleIdentifier', '-string', `${scheme}.links`, info);
      await tool('plutil', '-replace', 'CFBundleURLTypes', '-json', types, info);
      await tool('plutil', '-replace', 'LSUIElement', '-bool', 'true', info); // not in the dock
      await tool('codesign', '--force', '--sign', '-', bundle); // the changes broke its seal
      await runTool(join(root, LAUNCH_SERVICES), ['-f', bundle]);
      await replaceFile(source, script); // last: a half-built bundle is built again
    },

    async setLoginItem(name, item) {
      const path = join(home, 'Library', 'LaunchAgents', `${loginLabel(name)}.plist`);
      if (item) await replaceFile(path, launchAgent(item));
      else await rm(path, { force: true });
    },

    readShortcut: async () => undefined,
    writeShortcutIcon: async () => {
      throw new Error('macOS has no shortcut files');
    },
  };
}
