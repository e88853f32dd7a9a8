import { join } from 'node:path';
import { messageOf } from '#node/errors';
import { application } from '../../application';
import type { LoginItem } from '../types';
import { DesktopHelper } from './desktop-helper';
import { runTool } from './run';

export const macHelper = new DesktopHelper(() => ({
  command: '/usr/bin/osascript',
  args: ['-l', 'JavaScript', join(application.resourcesDir, 'native', 'macos.js')],
}));

/**
 * Opens a web address in the user's browser. The option `-n` starts a new process, because the running one may be
 * the browser that shows the application's window.
 */
export async function openWith(program: string, url: string, open = '/usr/bin/open'): Promise<void> {
  const bundle = program.replace(/(\.app)\/.*/, '$1');
  // The tool's error message contains the address, which must not be logged because it may sign its reader in.
  await runTool(open, ['-n', '-a', bundle, '--args', url]).catch(withoutAddress);
}

export function withoutAddress(error: unknown): never {
  throw new Error(messageOf(error).replace(/\b[a-z][\w+.-]*:\/\/\S+/gi, 'the address'));
}

const ENTITIES: Readonly<Record<string, string>> = { '&': '&amp;', '<': '&lt;', '>': '&gt;' };

const plistText = (text: string): string =>
  `<string>${text.replace(/[&<>]/g, (character) => ENTITIES[character] ?? '')}</string>`;

/** Makes a file name from a display name. */
export const loginLabel = (name: string): string => `${name.toLowerCase().replace(/[^a-z0-9]+/g, '-')}.login`;

/** The bundle id of the packaged application. */
const BUNDLE = 'com.vezorivarive.app';
/** Slightly longer than saving worlds at the end of the application may take. */
const EXIT_SECONDS = 330;

/**
 * The launchd entry that starts the application at login. Without these settings, launchd slows down the
 * program and its servers, kills it soon after asking it to end, and kills processes that it leaves behind,
 * such as a server that is still saving.
 */
export const launchAgent = ({
  name,
  program,
  args,
}: LoginItem): string => `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
<dict>
  <key>Label</key>
  ${plistText(loginLabel(name))}
  <key>ProgramArguments</key>
  <array>
${[program, ...args].map((argument) => `    ${plistText(argument)}`).join('\n')}
  </array>
  <key>RunAtLoad</key>
  <true/>
  <key>ProcessType</key>
  <string>Interactive</string>
  <key>ExitTimeOut</key>
  <integer>${EXIT_SECONDS}</integer>
  <key>AbandonProcessGroup</key>
  <true/>
  <key>AssociatedBundleIdentifiers</key>
  ${plistText(BUNDLE)}
</dict>
</plist>
`;

/**
 * The script of a small program that receives links and starts the application with them. Each link is quoted for the
 * shell, never inserted into the script. `set -m` gives the application its own process group, because macOS ends the
 * remaining processes of the script's group.
 */
export const linkOpener = (program: string): string =>
  [
    'on open location receivedLink',
    `  set theProgram to "${program.replace(/["\\]/g, '\\$&')}"`,
    '  do shell script "set -m; " & quoted form of theProgram & " " & quoted form of receivedLink & " > /dev/null 2>&1 &"',
    'end open location',
  ].join('\n');
