/*
 * Lets the user change a server's name and icon, with a live preview, and opens a separate editor
 * for its message. The typed name and the chosen icon stay in local state until the user saves,
 * and both are laid over the stored record for the preview. A picked file is read and loaded; it
 * becomes the icon directly if it has the right size, and otherwise passes through the cropper
 * first. The message takes another path: its editor saves it on its own, independently of this
 * dialog's save button.
 */
import { ImageUp } from 'lucide-react';
import { useRef, useState } from 'react';
import { toast } from 'sonner';
import { isServerNameDuplicate, normalizeServerName } from '#shared/rules/server-names';
import type { ServerRecord } from '#shared/types/server-record';
import { useServerInfo, useServerProperty } from '../../../hooks/server-hooks';
import { useBusy } from '../../../hooks/useBusy';
import { useUnsavedChanges } from '../../../hooks/useUnsavedChanges';
import { ICON_SIZE, loadPicture, toIcon } from '../../../lib/icon-pictures';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { Field } from '../../ui/Field';
import { useValueField } from '../../ui/field-context';
import { Input } from '../../ui/Input';
import { ServerIcon } from '../../ui/ServerIcon';
import { TEXT_CONTROL } from '../../ui/text-control';
import { useNamedServers } from '../creation/named-servers';
import { usePlayerLimit } from '../shared/usePlayerLimit';
import { useEditedServer } from './edited-server';
import { ImageCropper } from './ImageCropper';
import { MinecraftServerPreview } from './MinecraftServerPreview';
import { MotdEditorModal } from './MotdEditorModal';
import { saveMotd, saveServerCard } from './save-server-card';
import { messageKeyOf } from './server-message';

interface Props {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

/** Edits what players see in their server list: the name, the icon and the message of the day. */
export function EditServerModal(props: Props) {
  const { serverId, opening } = useEditedServer();
  const server = useServerInfo(serverId);
  // A new `opening` value mounts the form again, which drops the name and icon left over from
  // before. Nothing is rendered while the server's record is unavailable.
  return server && <EditServer key={opening} {...props} server={server} />;
}

/**
 * A picture as a data URL, used both for the raw file that waits for the cropper and for the
 * finished icon.
 */
interface Icon {
  readonly source: string;
  readonly fileName: string;
}

/**
 * Undefined means that the user has not touched the name, so even a stored name that would fail
 * the checks shows no error. An empty string means that the user cleared it, which is an error.
 */
function useNameError(name: string | undefined, serverId: string): string | undefined {
  const { t } = useTranslation('dashboard');
  const servers = useNamedServers();
  if (name === undefined) return undefined;
  if (!name) return t('editServer.serverNameEmpty');
  return isServerNameDuplicate(name, servers, serverId) ? t('editServer.serverNameDuplicate') : undefined;
}

function EditServer({ server, open, onOpenChange }: Props & { readonly server: ServerRecord }) {
  const { t } = useTranslation(['dashboard', 'common']);
  // Updates from the host must not replace the user's input. Undefined until the user changes the name.
  const [typed, setTyped] = useState<string>();
  // The finished icon, ready to be saved. Undefined keeps the current one.
  const [icon, setIcon] = useState<Icon>();
  // A picture of the wrong size. Setting it opens the cropper, and clearing it closes the cropper.
  const [uncropped, setUncropped] = useState<Icon>();
  const { isBusy: isSaving, during } = useBusy();
  const [isMotdOpen, setIsMotdOpen] = useState(false);
  const maxPlayers = usePlayerLimit(server.id);
  // Follows the stored property, so a message saved by the editor can appear in the preview
  // without a copy in this form. A missing value shows the default text.
  const motd = useServerProperty(messageKeyOf(server), server.id, (value) =>
    String(value ?? 'A Minecraft Server'),
  );
  // The input keeps what was typed, while the checks, the preview and the save use the normalized
  // name.
  const name = typed === undefined ? undefined : normalizeServerName(typed);
  const nameError = useNameError(name, server.id);
  // An emptied name falls back to the stored one through `||`, so the preview does not go blank
  // while the field shows its error.
  const shown = { ...server, name: name || server.name, icon: icon?.source ?? server.icon };
  // The message does not count here, because its editor saves it separately and tracks its own
  // changes.
  useUnsavedChanges(open && (typed !== undefined || icon !== undefined));

  const takePicture = async (file: File) => {
    const refuse = () =>
      toast.error(t('editServer.invalidFileType'), { description: t('editServer.invalidFileTypeDesc') });
    // The type is only what the browser reports for the file. Content that cannot be loaded as a
    // picture is refused further down.
    if (!file.type.startsWith('image/')) return refuse();
    // FileReader reports through events, so it is wrapped in a promise. A read error is caught
    // here, because the caller ignores the returned promise and would leave the rejection
    // unhandled.
    const source = await new Promise<string>((resolve, reject) => {
      const reader = new FileReader();
      reader.onload = () => resolve(String(reader.result));
      reader.onerror = () => reject(reader.error);
      reader.readAsDataURL(file);
    }).catch(() => '');
    const picture = await loadPicture(source).catch(() => undefined);
    if (!picture) return refuse();
    const { naturalWidth: width, naturalHeight: height } = picture;
    // Both sides must match exactly. A square picture of twice `ICON_SIZE` still goes to the
    // cropper, and `icon` stays as it was until the user confirms the crop.
    if (width !== ICON_SIZE || height !== ICON_SIZE) return setUncropped({ source, fileName: file.name });
    // The whole picture is the crop area, so this path ends in `toIcon` just as the cropper does.
    setIcon({ source: toIcon(picture, { x: 0, y: 0, width, height }), fileName: file.name });
  };
  const save = async () => {
    // Enter in the name field also calls this, so the check cannot be left to the state of the
    // save button.
    if (nameError) return toast.error(t('editServer.invalidServerName'), { description: nameError });
    // An undefined name or icon tells the save that the user did not change it. If the save does
    // not succeed, the dialog stays open and keeps the input.
    const isSaved = await during(() => saveServerCard(server, { name, icon: icon?.source }));
    if (isSaved) onOpenChange(false);
  };

  return (
    <Dialog
      open={open}
      onOpenChange={(next) => !isSaving && onOpenChange(next)}
      width="large"
      title={t('editServer.title')}
      footer={
        <>
          <Button variant="quiet" disabled={isSaving} onClick={() => onOpenChange(false)}>
            {t('common.cancel')}
          </Button>
          <Button variant="main" loading={isSaving} onClick={() => void save()}>
            {t('common.save')}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-4">
        <div className="grid gap-5 sm:grid-cols-2">
          {/* An empty hint reserves the space of an error, so that nothing moves while the user types. */}
          <Field label={t('editServer.serverName')} error={nameError} hint={'\u00a0'}>
            <Input
              value={typed ?? server.name}
              placeholder={t('editServer.serverNamePlaceholder')}
              onChange={(event) => setTyped(event.target.value.replace(/\s+/g, '-'))}
              onKeyDown={(event) => event.key === 'Enter' && void save()}
            />
          </Field>
          <Field label={t('motd.preview.serverIcon')}>
            <PictureField server={shown} fileName={icon?.fileName} onPicture={takePicture} />
          </Field>
        </div>
        <MinecraftServerPreview
          server={shown}
          motd={motd}
          maxPlayers={maxPlayers}
          onEdit={() => setIsMotdOpen(true)}
        />
      </div>
      <MotdEditorModal
        open={isMotdOpen}
        onClose={() => setIsMotdOpen(false)}
        server={shown}
        maxPlayers={maxPlayers}
        initialMotd={motd}
        onSave={(text) => void saveMotd(server, text)}
      />
      <ImageCropper
        imageUrl={uncropped?.source}
        onClose={() => setUncropped(undefined)}
        onCrop={(source) => {
          // Combines the cropped picture with the original file name, which the picture field goes
          // on showing.
          setIcon(uncropped && { source, fileName: uncropped.fileName });
          setUncropped(undefined);
        }}
      />
    </Dialog>
  );
}

interface PictureFieldProps {
  readonly server: ServerRecord;
  /** The file name of the newly chosen picture. */
  readonly fileName: string | undefined;
  /**
   * The returned promise is ignored, so the function has to report its own failures.
   */
  readonly onPicture: (file: File) => Promise<unknown>;
}

/**
 * Looks like a text field but is a button that forwards its click to a hidden file input. The
 * button takes the field's properties, since the hidden input cannot receive focus.
 */
function PictureField({ server, fileName, onPicture }: PictureFieldProps) {
  const input = useRef<HTMLInputElement>(null);
  return (
    <>
      <input
        ref={input}
        type="file"
        accept="image/*"
        hidden
        onChange={({ target }) => {
          // Take the file before the value is reset, because the reset also empties
          // `target.files`. The list is empty if the user chose nothing.
          const [file] = target.files ?? [];
          target.value = ''; // lets the user pick the same file again
          if (file) void onPicture(file);
        }}
      />
      <button
        type="button"
        {...useValueField()}
        onClick={() => input.current?.click()}
        className={`${TEXT_CONTROL} flex h-8 items-center gap-2.5 pr-2 pl-1 text-left`}
      >
        <span aria-hidden>
          <ServerIcon server={server} className="size-6 rounded-md" />
        </span>
        <span className="min-w-0 flex-1 truncate">{fileName ?? 'server-icon.png'}</span>
        <ImageUp aria-hidden className="size-4 shrink-0 text-muted" />
      </button>
    </>
  );
}
