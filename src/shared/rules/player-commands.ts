/** A change to the lists of a server, as somebody would type it into its console. */
interface PlayerCommand {
  readonly cmd: string;
  /** Only of "whitelist". */
  readonly subcmd?: string;
  readonly playerName: string;
}

const COMMANDS = [
  /^(?<cmd>whitelist)\s+(?<subcmd>add|remove)\s+(?<rest>.+)$/is,
  /^(?<cmd>op|deop|pardon|ban|kick|ban-ip)\s+(?<rest>.+)$/is,
];

/** Names with blanks stand in quotes. What follows the name, such as a reason, is left out. */
export function parsePlayerCommand(text: string): PlayerCommand | undefined {
  for (const pattern of COMMANDS) {
    const { cmd, subcmd, rest = '' } = pattern.exec(text.trim())?.groups ?? {};
    if (!cmd) continue;
    const [, quoted, plain = ''] = /^(?:"([^"]*)"|([^ ]*))/.exec(rest) ?? [];
    return { cmd: cmd.toLowerCase(), subcmd: subcmd?.toLowerCase(), playerName: quoted ?? plain };
  }
  return undefined;
}

/** A name as part of a command: without quotes, the game would take its first word for the whole. */
export const nameInCommand = (name: string): string => (name.includes(' ') ? `"${name}"` : name);

export const buildPlayerConsoleCommand = ({ cmd, subcmd, playerName }: PlayerCommand): string =>
  [cmd, ...(subcmd ? [subcmd] : []), nameInCommand(playerName)].join(' ');
