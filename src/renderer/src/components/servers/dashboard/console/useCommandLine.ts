/*
 * Keeps the text of a command line, sends it to the server and steps through earlier commands.
 * Enter and the returned onSend take the same path through submit. Only the text is state; the
 * history and the position in it are refs, so changing them does not render again.
 */
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { useStableCallback } from '../../../../hooks/useStableCallback';
import { failureText } from '../../../../lib/failure-text';
import { host } from '../../../../lib/host';
import { AT_PROMPT, type CommandHistory, remember, stepThroughHistory } from './command-history';

const NOT_RUNNING = 'WARNING: Server is not running yet';

/** Resolves with an error message when the command did not reach the game. */
async function send(serverId: string, command: string): Promise<string | undefined> {
  try {
    // A refused command and a failed call both come back as text, so submit needs no error
    // handling of its own.
    const { sent } = await host().ipc.invoke(IPC_CHANNELS.SERVER_SEND_COMMAND, { serverId, command });
    return sent ? undefined : NOT_RUNNING;
  } catch (error) {
    return `ERROR: ${failureText(error)}`;
  }
}

/**
 * The command line of the console. `note` shows an error message, `onSend` is called before a command is
 * sent.
 */
export function useCommandLine(serverId: string, note: (text: string) => void, onSend: () => void) {
  const [command, setCommand] = useState('');
  const history = useRef<CommandHistory>([]);
  const position = useRef(AT_PROMPT);

  useEffect(() => {
    let isShown = true;
    host()
      .ipc.invoke(IPC_CHANNELS.GET_COMMAND_HISTORY)
      .then(
        (remembered) => {
          // An answer that arrives after unmounting is dropped.
          if (isShown) history.current = remembered;
        },
        () => {}, // the console works without a history
      );
    return () => {
      isShown = false;
    };
  }, []);

  const submit = async () => {
    const sent = command.trim();
    if (!sent) return;
    setCommand('');
    position.current = AT_PROMPT;
    // Runs before the wait, because the game may answer before the call resolves.
    onSend();
    const problem = await send(serverId, sent);
    // A command that did not reach the game stays out of the history.
    if (problem) return note(problem);
    history.current = remember(history.current, sent);
    host()
      .ipc.invoke(IPC_CHANNELS.SET_COMMAND_HISTORY, history.current)
      .catch(() => {});
  };

  const onKeyDown = useStableCallback((event: KeyboardEvent) => {
    const { key } = event;
    if (key !== 'Enter' && key !== 'ArrowUp' && key !== 'ArrowDown') return;
    // Stops the arrow keys from also moving the cursor in the field.
    event.preventDefault();
    if (key === 'Enter') return void submit();
    const next = stepThroughHistory(history.current, position.current, key === 'ArrowUp' ? 'older' : 'newer');
    if (!next) return;
    // Sets the text directly, since onCommandChange would put the position back to the prompt and
    // end the stepping.
    position.current = next.position;
    setCommand(next.command);
  });

  return {
    command,
    onCommandChange: useStableCallback((text: string) => {
      setCommand(text);
      position.current = AT_PROMPT;
    }),
    onKeyDown,
    onSend: useStableCallback(() => void submit()),
  };
}

export type CommandLine = ReturnType<typeof useCommandLine>;
