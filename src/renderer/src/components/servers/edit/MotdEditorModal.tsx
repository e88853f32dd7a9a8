/*
 * Edits a server's message in a dialog with a preview, a toolbar and a text field, and passes the
 * result on when the user applies it. The inner editor owns the text as state and copies each
 * change into a ref of the outer dialog, whose buttons read it from there. Escape compares that
 * ref with the initial message and opens a second dialog if they differ. Both applying and
 * discarding end in the same closing step.
 */
import { useRef, useState } from 'react';
import { formatMotdWithVariables } from '#shared/rules/motd';
import type { ServerRecord } from '#shared/types/server-record';
import { useUnsavedChanges } from '../../../hooks/useUnsavedChanges';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { MinecraftServerPreview } from './MinecraftServerPreview';
import { MotdTextEditor, type MotdTextHandle } from './MotdTextEditor';
import { MotdToolbar } from './MotdToolbar';
import { supportsCustomColours } from './motd-text';
import { messageFor } from './server-message';

interface Props {
  readonly open: boolean;
  readonly onClose: () => void;
  /** With the edited name and icon. */
  readonly server: ServerRecord;
  readonly maxPlayers: number;
  /**
   * The starting text, and also the reference for whether there are unsaved changes.
   */
  readonly initialMotd: string;
  readonly onSave: (motd: string) => void;
}

/** The editor of the message of the day. Changes take effect only when the user applies them. */
export function MotdEditorModal({ open, onClose, ...rest }: Props) {
  const { t } = useTranslation('dashboard');
  // A ref is enough, because the outer dialog reads the text only in event handlers and need not
  // render again with each key press.
  const motd = useRef('');
  const [isAsking, setIsAsking] = useState(false);
  // Resets the question too. This component stays mounted, so the question would otherwise still
  // be open at the next opening.
  const close = () => {
    setIsAsking(false);
    onClose();
  };
  const apply = () => {
    // Converted for this server in the same way as the preview's text, so what is saved matches
    // what was shown.
    rest.onSave(messageFor(rest.server, motd.current));
    close();
  };
  /** Escape asks before it discards changes, because users press it by accident. */
  const leave = () => {
    // Compares the text itself, so changes that the user has undone close the dialog without a
    // question. The cancel button does not come through here and closes at once.
    if (motd.current === rest.initialMotd) close();
    else setIsAsking(true);
  };
  return (
    <Dialog
      open={open}
      onOpenChange={(next) => !next && leave()}
      width="large"
      title={t('motd.modal.title')}
      description={t('motd.modal.description')}
      footer={
        <>
          <Button variant="quiet" onClick={close}>
            {t('motd.modal.cancel')}
          </Button>
          <Button variant="main" onClick={apply}>
            {t('motd.modal.applyChanges')}
          </Button>
        </>
      }
    >
      {/* Mounted again with each opening, to start with the current message. */}
      <Editor {...rest} onChange={(text) => (motd.current = text)} />
      <Dialog
        open={isAsking}
        onOpenChange={setIsAsking}
        title={t('server.unsavedChangesTitle')}
        description={t('motd.modal.unsavedDesc')}
        footer={
          <>
            <Button variant="quiet" onClick={() => setIsAsking(false)}>
              {t('motd.modal.keepWriting')}
            </Button>
            <Button variant="danger" onClick={close}>
              {t('server.discardChanges')}
            </Button>
            <Button variant="main" onClick={apply}>
              {t('motd.modal.applyChanges')}
            </Button>
          </>
        }
      />
    </Dialog>
  );
}

interface EditorProps extends Omit<Props, 'open' | 'onClose' | 'onSave'> {
  /**
   * Also called once while mounting, with the initial message.
   */
  readonly onChange: (motd: string) => void;
}

function Editor({ server, maxPlayers, initialMotd, onChange }: EditorProps) {
  const editor = useRef<MotdTextHandle>(null);
  // The initializer runs once per mount and fills the parent's ref before the user can press a
  // button. Without it, applying an untouched message would save the empty start value or the text
  // of the previous opening.
  const [motd, setMotd] = useState(() => {
    onChange(initialMotd);
    return initialMotd;
  });
  // Registered here because the text state lives here. It ends with the editor when the dialog
  // closes.
  useUnsavedChanges(motd !== initialMotd);
  // The edited name, so a preset inserted before the server is saved already contains the new one.
  const { name: serverName, serverType } = server;
  return (
    <div className="flex flex-col gap-4">
      <MinecraftServerPreview server={server} motd={messageFor(server, motd)} maxPlayers={maxPlayers} />
      <MotdToolbar
        hasCustomColours={supportsCustomColours(server)}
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
          // The state renders the field and the preview, and the callback updates the parent's
          // ref. Both must receive the same text, or the dialog would save something other than
          // what it shows.
          setMotd(text);
          onChange(text);
        }}
      />
    </div>
  );
}
