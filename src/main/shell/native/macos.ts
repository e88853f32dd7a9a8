import { join } from 'node:path';
import { messageOf } from '#node/errors';
import { application } from '../../application';
import type { LoginItem } from '../types';
import { Companion } from './companion';
import { runTool } from './run';

export const macCompanion = new Companion(() => ({
  command: '/usr/bin/osascript',
  args: ['-l', 'JavaScript', join(application.resourcesDir, 'native', 'macos.js')],
}));

/**
 * Opens a web address with the user's own browser of a certain make, although another one of that make shows our window:
 * a new start hands the address on to the one with the user's profile, or becomes that one.
 */
export async function openWith(program: string, url: string, open = '/usr/bin/open'): Promise<void> {
  const bundle = program.replace(/(\.app)\/.*/, '$1');
  // The tool repeats the address in its complaint, which may sign its reader in and must not get into a log.
  await runTool(open, ['-n', '-a', bundle, '--args', url]).catch(withoutAddress);
}

export function withoutAddress(error: unknown): never {
  throw new Error(messageOf(error).replace(/\b[a-z][\w+.-]*:\/\/\S+/gi, 'the address'));
}

const ENTITIES: Readonly<Record<string, string>> = { '&': '&amp;', '<': '&lt;', '>': '&gt;' };

const plistText = (text: string): string =>
  `<string>${text.replace(/[&<>]/g, (character) => ENTITIES[character] ?? '')}</string>`;

/** A file name out of a name that people read. */
export const loginLabel = (name: string): string => `${name.toLowerCase().replace(/[^a-z0-9]+/g, '-')}.login`;

/** The application's own, as its package names it. */
const BUNDLE = 'com.vezorivarive.app';
/** As long as worlds may take to be saved at the end of the application, and a little more. */
const EXIT_SECONDS = 330;

/**
 * What launchd starts at login. Unless it is told otherwise, it slows the program and its servers down, forces the program
 * soon after it has asked it to end, and ends what it leaves behind, such as a server that still saves its world.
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
 * The link itself is never part of the script: it arrives as a value and is quoted for the shell. The application gets a
 * process group of its own, since macOS ends what is left in that of a program.
 */
export const linkOpener = (program: string): string =>
  [
    'on open location receivedLink',
    `  set theProgram to "${program.replace(/["\\]/g, '\\$&')}"`,
    '  do shell script "set -m; " & quoted form of theProgram & " " & quoted form of receivedLink & " > /dev/null 2>&1 &"',
    'end open location',
  ].join('\n');
