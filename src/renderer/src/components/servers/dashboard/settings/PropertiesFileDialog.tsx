import { FileCog, Search } from 'lucide-react';
import { useRef, useState } from 'react';
import { toast } from 'sonner';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { ServerRecord } from '#shared/types/server-record';
import { failureText, toastFailure } from '../../../../lib/failure-text';
import { host } from '../../../../lib/host';
import { useTranslation } from '../../../../locales/useTranslation';
import { Button } from '../../../ui/Button';
import { Dialog } from '../../../ui/Dialog';
import { IconButton } from '../../../ui/IconButton';
import { Input } from '../../../ui/Input';
import { LoadingState } from '../../../ui/LoadingState';
import { Notice } from '../../../ui/Notice';
import { ColouredText } from './ColouredText';

interface Props {
  readonly server: ServerRecord;
  /** An icon alone. */
  readonly isShort: boolean;
}

type Content =
  | { readonly state: 'loading' }
  | { readonly state: 'failed'; readonly problem: unknown }
  | { readonly state: 'loaded'; readonly text: string };

const linesWith = (text: string, filter: string): readonly string[] => {
  const wanted = filter.toLowerCase();
  return text.split('\n').filter((line) => line.toLowerCase().includes(wanted));
};

/** The whole `server.properties` as it is written, for what has no field. */
export function PropertiesFileDialog({ server, isShort }: Props) {
  const { t } = useTranslation(['dashboard', 'common']);
  const [isOpen, setIsOpen] = useState(false);
  /** With what the editor begins. */
  const [content, setContent] = useState<Content>({ state: 'loading' });
  /** What stands in the editor. It is no state: with each key, the dialog would be drawn anew. */
  const typed = useRef('');
  /** What stands in the file, as far as it is known here. */
  const stored = useRef('');
  const [isEdited, setIsEdited] = useState(false);
  const [isSaving, setIsSaving] = useState(false);
  const [filter, setFilter] = useState('');
  const { id: serverId, serverPath } = server;
  if (!serverPath) return null;

  const open = async () => {
    setContent({ state: 'loading' });
    setIsEdited(false);
    setFilter('');
    setIsOpen(true);
    try {
      const read = await host().ipc.invoke(IPC_CHANNELS.READ_SERVER_PROPERTIES, { serverId, serverPath });
      if (!read.success) throw read.error;
      // The editor knows no other line breaks, and a file that was only looked at is not edited.
      const text = read.value.content.replace(/\r\n?/g, '\n');
      typed.current = text;
      stored.current = text;
      setContent({ state: 'loaded', text });
    } catch (problem) {
      setContent({ state: 'failed', problem });
    }
  };
  const save = async () => {
    const text = typed.current;
    setIsSaving(true);
    try {
      const written = await host().ipc.invoke(IPC_CHANNELS.WRITE_SERVER_PROPERTIES, {
        serverDirectory: serverPath,
        content: text,
        serverId,
      });
      if (!written.success) throw written.error;
      stored.current = text;
      setIsEdited(typed.current !== text);
      toast.success(t('propertiesFile.propertiesSaved'), {
        description: t('propertiesFile.propertiesSavedDesc'),
      });
    } catch (problem) {
      toastFailure(t('propertiesFile.errorSavingProperties'), problem);
    } finally {
      setIsSaving(false);
    }
  };

  const label = t('propertiesFile.openServerProperties');
  const isFiltered = filter.trim() !== '';
  const found = isFiltered ? linesWith(typed.current, filter) : [];
  return (
    <>
      {isShort ? (
        <IconButton label={label} onClick={() => void open()}>
          <FileCog />
        </IconButton>
      ) : (
        <Button variant="quiet" onClick={() => void open()}>
          <FileCog aria-hidden />
          {label}
        </Button>
      )}
      <Dialog
        open={isOpen}
        onOpenChange={setIsOpen}
        width="large"
        height={640}
        fills
        title={t('propertiesFile.serverProperties')}
        description={t('propertiesFile.editRawContents')}
        footer={
          <>
            <Button variant="quiet" onClick={() => setIsOpen(false)}>
              {t('common.cancel')}
            </Button>
            <Button
              variant="main"
              disabled={!isEdited && !isSaving}
              loading={isSaving}
              onClick={() => void save()}
            >
              {t(isSaving ? 'common.saving' : 'propertiesFile.saveChanges')}
            </Button>
          </>
        }
      >
        {content.state === 'loading' && <LoadingState className="h-full" />}
        {content.state === 'failed' && (
          <Notice tone="error" title={t('propertiesFile.failedToReadProperties')}>
            <p>{failureText(content.problem)}</p>
          </Notice>
        )}
        {content.state === 'loaded' && (
          <div className="flex min-h-0 flex-1 flex-col gap-2 pb-4">
            <Input
              icon={<Search />}
              aria-label={t('propertiesFile.filterLines')}
              placeholder={t('propertiesFile.filterLines')}
              value={filter}
              onChange={(event) => setFilter(event.target.value)}
              end={
                isFiltered && (
                  <span role="status" className="shrink-0 text-xs text-muted">
                    {t('propertiesFile.matchCount', { count: found.length })}
                  </span>
                )
              }
            />
            {/* The editor stays below what is found, with its cursor and all that can be undone. */}
            <ColouredText
              text={content.text}
              hidden={isFiltered}
              onTextChange={(text) => {
                typed.current = text;
                setIsEdited(text !== stored.current);
              }}
            />
            {isFiltered && (
              <ColouredText text={found.join('\n')} lockedNote={t('propertiesFile.clearFilterToEdit')} />
            )}
          </div>
        )}
      </Dialog>
    </>
  );
}
