/*
 * Lets the user type a path and sends it to the host, which accepts or refuses it. Closing the
 * dialog is an answer too, sent as null, so the host learns that nothing was chosen. The dialog
 * asks its parent to close it only after the host has accepted the answer.
 */
import { useState } from 'react';
import { useBusy } from '../../hooks/useBusy';
import { failureText } from '../../lib/failure-text';
import { host } from '../../lib/host';
import { useTranslation } from '../../locales/useTranslation';
import { Button } from '../ui/Button';
import { Dialog } from '../ui/Dialog';
import { Field } from '../ui/Field';
import { Input } from '../ui/Input';

interface Props {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
  /** What the user chooses. */
  readonly title?: string;
}

/** Replaces the file dialog of a system that cannot open one. */
export function TypedPathDialog({ open, onOpenChange, title = '' }: Props) {
  const { t } = useTranslation('common');
  const [path, setPath] = useState('');
  const [problem, setProblem] = useState<string>();
  const { isBusy, during } = useBusy();

  const answer = async (typed: string | null) => {
    const result = await host().ipc.invoke('CHOOSE_TYPED_PATH', typed);
    // A refusal keeps the dialog open with the typed text, and its reason appears at the field.
    if (!result.success) return setProblem(failureText(result));
    // Cleared by hand, because the state outlives a closing while the component stays mounted.
    setPath('');
    setProblem(undefined);
    onOpenChange(false);
  };
  // The button and the Enter key both rule out a blank path first. The path itself is sent as
  // typed, without trimming.
  const choose = () => during(() => answer(path));

  return (
    <Dialog
      open={open}
      onOpenChange={(opens) => !opens && void answer(null)}
      title={title}
      description={t('typedPath.description')}
      footer={
        <Button variant="main" disabled={isBusy || !path.trim()} onClick={() => void choose()}>
          {t('typedPath.choose')}
        </Button>
      }
    >
      <Field label={t('typedPath.label')} error={problem}>
        <Input
          mono
          autoFocus
          value={path}
          onChange={(event) => setPath(event.target.value)}
          onKeyDown={(event) => event.key === 'Enter' && path.trim() && void choose()}
        />
      </Field>
    </Dialog>
  );
}
