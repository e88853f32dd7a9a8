import { useRef, useState } from 'react';
import { formatMotdWithVariables } from '#shared/rules/motd';
import type { ServerRecord } from '#shared/types/server-record';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { MinecraftServerPreview } from './MinecraftServerPreview';
import { MotdTextEditor, type MotdTextHandle } from './MotdTextEditor';
import { MotdToolbar } from './MotdToolbar';
import { normalizeMotdFromProperties } from './motd-text';
import { messageFor } from './server-message';

interface Props {
  readonly open: boolean;
  readonly onClose: () => void;
  /** With the name and the icon that it will have. */
  readonly server: ServerRecord;
  readonly maxPlayers: number;
  /** As the file has it. */
  readonly initialMotd: string;
  readonly onSave: (motd: string) => void;
}

/** Where the message of a server is written. Nothing of it counts before it is applied. */
export function MotdEditorModal({ open, onClose, ...rest }: Props) {
  const { t } = useTranslation('dashboard');
  const motd = useRef('');
  return (
    <Dialog
      open={open}
      onOpenChange={(next) => !next && onClose()}
      width="large"
      title={t('motd.modal.title')}
      description={t('motd.modal.description')}
      footer={
        <>
          <Button variant="quiet" onClick={onClose}>
            {t('motd.modal.cancel')}
          </Button>
          <Button
            variant="main"
            onClick={() => {
              rest.onSave(messageFor(rest.server, motd.current));
              onClose();
            }}
          >
            {t('motd.modal.applyChanges')}
          </Button>
        </>
      }
    >
      {/* Made anew with each opening, and so begins with what the server says then. */}
      <Editor {...rest} onChange={(text) => (motd.current = text)} />
    </Dialog>
  );
}

interface EditorProps extends Omit<Props, 'open' | 'onClose' | 'onSave'> {
  readonly onChange: (motd: string) => void;
}

function Editor({ server, maxPlayers, initialMotd, onChange }: EditorProps) {
  const editor = useRef<MotdTextHandle>(null);
  const [motd, setMotd] = useState(() => {
    const initial = normalizeMotdFromProperties(initialMotd);
    onChange(initial);
    return initial;
  });
  const { name: serverName, serverType } = server;
  return (
    <div className="flex flex-col gap-4">
      <MinecraftServerPreview server={server} motd={messageFor(server, motd)} maxPlayers={maxPlayers} />
      <MotdToolbar
        onCode={(code) => editor.current?.insertCode(code)}
        onPreset={(preset) =>
          editor.current?.replace(formatMotdWithVariables(preset, { serverName, serverType }))
        }
        onClear={() => editor.current?.replace('')}
      />
      <MotdTextEditor
        handle={editor}
        value={motd}
        onChange={(text) => {
          setMotd(text);
          onChange(text);
        }}
      />
    </div>
  );
}
