import { existsSync } from 'node:fs';
import { mkdir, readFile, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, join, resolve } from 'node:path';
import { messageOf } from '#node/errors';
import { replaceFile } from '#node/safe-file';
import { APP_BRANDING, application } from '../../application';
import { desktopFunctionsOf } from '../native/desktop';
import { launchAgent, linkOpener, loginLabel, macHelper, openWith, withoutAddress } from '../native/macos';
import { runTool } from '../native/run';
import type { Desktop } from '../types';
import { MAC_NAMES } from '../window/find-browser';

const LAUNCH_SERVICES =
  'System/Library/Frameworks/CoreServices.framework/Frameworks/LaunchServices.framework/Support/lsregister';

/** `root` contains the system's programs. Files are written to `home` and `dataDir`. */
export function createMacDesktop({
  root = '/',
  home = homedir(),
  dataDir = application.userDataDir,
  helper = macHelper,
} = {}): Desktop {
  const tool = (name: string, ...args: readonly string[]) => runTool(join(root, 'usr', 'bin', name), args);

  const agentPath = (name: string) => join(home, 'Library', 'LaunchAgents', `${loginLabel(name)}.plist`);

  /** Signing needs Apple's developer tools. Without them, macOS would offer to install them at each attempt. */
  async function sign(bundle: string): Promise<void> {
    try {
      await tool('xcode-select', '-p');
      await tool('codesign', '--force', '--sign', '-', bundle);
    } catch (error) {
      console.warn('[Desktop] The program for links was not signed:', messageOf(error));
    }
  }

  return {
    ...desktopFunctionsOf(helper),

    async openLink(url) {
      const { href } = new URL(url);
      const browser = await helper.ask('browser').catch(() => undefined);
      // macOS could pass the address to the browser process that shows the application's window.
      const isLikeOurs = typeof browser === 'string' && MAC_NAMES.includes(basename(browser, '.app'));
      if (isLikeOurs) await openWith(browser, href, join(root, 'usr/bin/open'));
      else await tool('open', href).catch(withoutAddress);
    },
    openPath: (path) => tool('open', resolve(path)),

    /**
     * Builds a small application bundle that starts the program with the link, because macOS passes links
     * only to bundles and as events, which Node does not receive.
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
      await tool('plutil', '-replace', 'LSUIElement', '-bool', 'true', info); // keeps the bundle out of the dock
      await sign(bundle); // the changes above have invalidated its signature
      await runTool(join(root, LAUNCH_SERVICES), ['-f', bundle]);
      await replaceFile(source, script); // written last, so that an incomplete bundle is built again
    },

    isLoginItemOn: async (name) => existsSync(agentPath(name)),
    async setLoginItem(name, item) {
      const path = agentPath(name);
      if (!item) return rm(path, { force: true });
      const agent = launchAgent(item);
      // Only when changed, because macOS notifies the user of each new file.
      if ((await readFile(path, 'utf8').catch(() => '')) !== agent) await replaceFile(path, agent);
    },

    readShortcut: async () => undefined,
    writeShortcutIcon: async () => {
      throw new Error('macOS has no shortcut files');
    },
  };
}
