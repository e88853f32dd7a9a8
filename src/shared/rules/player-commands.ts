/** A change to a server's player lists in the form of a console command. */
interface PlayerCommand {
  readonly cmd: string;
  /** Only for "whitelist". */
  readonly subcmd?: string;
  readonly playerName: string;
}

const COMMANDS = [
  /^(?<cmd>whitelist)\s+(?<subcmd>add|remove)\s+(?<rest>.+)$/is,
  /^(?<cmd>op|deop|pardon|ban|kick|ban-ip)\s+(?<rest>.+)$/is,
];

/** Names with spaces are in quotation marks. Text after the name, such as a reason, is ignored. */
export function parsePlayerCommand(text: string): PlayerCommand | undefined {
  for (const pattern of COMMANDS) {
    const { cmd, subcmd, rest = '' } = pattern.exec(text.trim())?.groups ?? {};
    if (!cmd) continue;
    const [, quoted, plain = ''] = /^(?:"([^"]*)"|([^ ]*))/.exec(rest) ?? [];
    return { cmd: cmd.toLowerCase(), subcmd: subcmd?.toLowerCase(), playerName: quoted ?? plain };
  }
  return undefined;
}

/** Quotes a name for a command if necessary: the game would otherwise read only its first word. */
export const nameInCommand = (name: string): string => (name.includes(' ') ? `"${name}"` : name);

export const buildPlayerConsoleCommand = ({ cmd, subcmd, playerName }: PlayerCommand): string =>
  [cmd, ...(subcmd ? [subcmd] : []), nameInCommand(playerName)].join(' ');
