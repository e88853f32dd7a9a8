import { SendHorizontal } from 'lucide-react';
import { memo, type Ref } from 'react';
import { useTranslation } from '../../../../locales/useTranslation';
import { IconButton } from '../../../ui/IconButton';
import { Input } from '../../../ui/Input';
import type { CommandLine } from './useCommandLine';

interface Props extends CommandLine {
  readonly inputRef: Ref<HTMLInputElement>;
}

export const ConsoleCommandBar = memo(function ConsoleCommandBar(props: Props) {
  const { inputRef, command, onCommandChange, onKeyDown, onSend } = props;
  const { t } = useTranslation('dashboard');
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
