import { SendHorizontal } from 'lucide-react';
import { memo, type RefObject, useLayoutEffect } from 'react';
import { useTranslation } from '../../../../locales/useTranslation';
import { IconButton } from '../../../ui/IconButton';
import { Input } from '../../../ui/Input';
import type { CommandLine } from './useCommandLine';

interface Props extends CommandLine {
  readonly inputRef: RefObject<HTMLInputElement | null>;
  /** The log, while it has the focus in place of the command box. */
  readonly standIn: RefObject<Element | null>;
}

/** Moves the focus from the command box to the log when the server stops, and back at its next start. */
function useFocusAcrossRuns(inputRef: Props['inputRef'], standIn: Props['standIn']): void {
  useLayoutEffect(() => {
    const input = inputRef.current;
    // The user may have moved the focus meanwhile.
    if (standIn.current && standIn.current === document.activeElement) input?.focus();
    standIn.current = null;
    return () => {
      if (!input || input !== document.activeElement) return;
      const log = input.closest('section, [role=dialog]')?.querySelector<HTMLElement>('[role=log]');
      log?.focus({ preventScroll: true });
      standIn.current = log ?? null;
    };
  }, [inputRef, standIn]);
}

export const ConsoleCommandBar = memo(function ConsoleCommandBar(props: Props) {
  const { inputRef, standIn, command, onCommandChange, onKeyDown, onSend } = props;
  const { t } = useTranslation('dashboard');
  useFocusAcrossRuns(inputRef, standIn);
  return (
    <div className="flex gap-2 border-t p-2.5">
      <Input
        ref={inputRef}
        mono
        icon={
          <span aria-hidden className="font-mono text-accent">
            /
          </span>
        }
        aria-label={t('logs.commandPlaceholder')}
        placeholder={t('logs.commandPlaceholder')}
        value={command}
        onChange={(event) => onCommandChange(event.target.value)}
        onKeyDown={onKeyDown}
        className="h-9"
      />
      <IconButton variant="main" label={t('logs.sendCommand')} onClick={onSend} className="size-9">
        <SendHorizontal />
      </IconButton>
    </div>
  );
});
