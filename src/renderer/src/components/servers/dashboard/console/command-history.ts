import { MAX_COMMAND_HISTORY } from '../../../../lib/console-limits';

/** The sent commands, the oldest first. */
export type CommandHistory = readonly string[];

/** The position after the last command, where the user types a new one. */
export const AT_PROMPT = -1;

export const remember = (history: CommandHistory, command: string): CommandHistory =>
  [...history, command].slice(-MAX_COMMAND_HISTORY);

/**
 * Moves one command back or forward, at the end to an empty prompt. Undefined when there is nothing further.
 */
export function stepThroughHistory(
  history: CommandHistory,
  position: number,
  direction: 'older' | 'newer',
): { readonly position: number; readonly command: string } | undefined {
  const last = history.length - 1;
  if (last < 0 || (position === AT_PROMPT && direction === 'newer')) return undefined;
  let next = direction === 'older' ? Math.max(0, position - 1) : position + 1;
  if (position === AT_PROMPT) next = last;
  else if (next > last) next = AT_PROMPT;
  return { position: next, command: history[next] ?? '' };
}
