import { join } from 'node:path';
import { application } from '../../application';
import type { LoginItem } from '../types';
import { Companion } from './companion';

export const macCompanion = new Companion(() => ({
  command: '/usr/bin/osascript',
  args: ['-l', 'JavaScript', join(application.resourcesDir, 'native', 'macos.js')],
}));

const ENTITIES: Readonly<Record<string, string>> = { '&': '&amp;', '<': '&lt;', '>': '&gt;' };

const plistText = (text: string): string =>
  `<string>${text.replace(/[&<>]/g, (character) => ENTITIES[character] ?? '')}</string>`;

/** A file name out of a name that people read. */
export const loginLabel = (name: string): string => `${name.toLowerCase().replace(/[^a-z0-9]+/g, '-')}.login`;

/**
 * What launchd starts at login. It ends what a program leaves behind, unless told otherwise; here, that may be a server
 * that still saves its world.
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
  <key>AbandonProcessGroup</key>
  <true/>
</dict>
</plist>
`;

/** The link itself is never part of the script: it arrives as a value and is quoted for the shell. */
export const linkOpener = (program: string): string =>
  [
    'on open location receivedLink',
    `  set theProgram to "${program.replace(/["\\]/g, '\\$&')}"`,
    '  do shell script quoted form of theProgram & " " & quoted form of receivedLink & " > /dev/null 2>&1 &"',
    'end open location',
  ].join('\n');
