/*
 * Reads the properties file of a server through the host, lets the user edit it as plain text and
 * writes it back. The text being typed lives in refs outside React's state, and `isEdited` is the
 * flag that tells the rest of the dialog about it. Each write carries the content it was based on,
 * so the host can refuse it when the file has changed since; the user then loads the other version
 * or overwrites it. A filter lists matching lines in a second, locked view while the editor stays
 * hidden behind it.
 */
import { FileCog, Search } from 'lucide-react';
import { useRef, useState } from 'react';
import { toast } from 'sonner';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { ServerRecord } from '#shared/types/server-record';
import { useBusy } from '../../../../hooks/useBusy';
import { useUnsavedChanges } from '../../../../hooks/useUnsavedChanges';
import { failureText } from '../../../../lib/failure-text';
import { host } from '../../../../lib/host';
import { failureIn } from '../../../../locales/useHostTexts';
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
  /** Shows only an icon. */
  readonly isShort: boolean;
}

/**
 * The editor exists only in the loaded state. `reading` numbers the loads and serves as the
 * editor's React key, so a new number replaces the editor together with its cursor and undo
 * history.
 */
type Content =
  | { readonly state: 'loading' }
  | { readonly state: 'failed'; readonly problem: unknown }
  | { readonly state: 'loaded'; readonly text: string; readonly reading: number };

/**
 * Ignores case and keeps the order of the lines. For "pvp\nPVP=x\nmotd" and the filter "pvp", the
 * result is the first two lines. Spaces in the filter count as part of the search text.
 */
const linesWith = (text: string, filter: string): readonly string[] => {
  const searchText = filter.toLowerCase();
  return text.split('\n').filter((line) => line.toLowerCase().includes(searchText));
};

/** The whole `server.properties` as text, for properties without a field. */
export function PropertiesFileDialog({ server, isShort }: Props) {
  const { t } = useTranslation(['dashboard', 'common']);
  const [isOpen, setIsOpen] = useState(false);
  /** The initial content of the editor. */
  const [content, setContent] = useState<Content>({ state: 'loading' });
  /** The edited text. A ref, because state would render the dialog again with each key press. */
  const typed = useRef('');
  /** The last known content of the file, as the editor shows it. */
  const stored = useRef('');
  /** The same content exactly as it is in the file. */
  const base = useRef('');
  // Grows with each load and is never set back, so even loading an identical text gives the editor
  // a new key.
  const readings = useRef(0);
  /**
   * The file's new content after another program has changed it, while the user decides which version to
   * keep.
   */
  const [theirs, setTheirs] = useState<string>();
  const [isEdited, setIsEdited] = useState(false);
  const { isBusy: isSaving, during } = useBusy();
  const [filter, setFilter] = useState('');
  // `isEdited` keeps its value when the dialog closes and is cleared at the next opening, so
  // `isOpen` has to be part of the condition.
  useUnsavedChanges(isOpen && isEdited);
  const { id: serverId, serverPath } = server;
  // This return must stay below all the hooks, because React needs the same hooks in the same
  // order on each render.
  if (!serverPath) return null;

  // Turns an unsuccessful answer into an exception, so that `open` and `save` handle it together
  // with failures of the call itself.
  const read = async (): Promise<string> => {
    const answer = await host().ipc.invoke(IPC_CHANNELS.READ_SERVER_PROPERTIES, { serverId, serverPath });
    if (!answer.success) throw answer.error;
    return answer.value.content;
  };
  // Makes `written` the new starting point of the editor and drops any edits. The raw text becomes
  // the base for the next write, while the text with "\n" is what edits are compared with:
  // "a\r\nb" is kept as the base, and "a\nb" is compared.
  const show = (written: string) => {
    // The editor changes all line breaks to "\n", which must not count as an edit.
    const text = written.replace(/\r\n?/g, '\n');
    base.current = written;
    typed.current = text;
    stored.current = text;
    setTheirs(undefined);
    setIsEdited(false);
    setContent({ state: 'loaded', text, reading: ++readings.current });
  };
  // Clears what the last opening left behind and shows the dialog at once, with the loading state
  // until the file arrives. The file is read again at each opening, so edits from a cancelled one
  // are gone.
  const open = async () => {
    setContent({ state: 'loading' });
    setTheirs(undefined);
    setIsEdited(false);
    setFilter('');
    setIsOpen(true);
    try {
      show(await read());
    } catch (problem) {
      setContent({ state: 'failed', problem });
    }
  };
  /** Saves only if the file still contains `baseContent`, so that no other program's changes are lost. */
  const save = async (baseContent: string) => {
    // The user can go on typing during the write, so the text that is sent is held here and
    // compared with the ref afterwards.
    const text = typed.current;
    await during(async () => {
      const written = await host().ipc.invoke(IPC_CHANNELS.WRITE_SERVER_PROPERTIES, {
        serverDirectory: serverPath,
        content: text,
        serverId,
        baseContent,
      });
      // A refusal because of a changed file isn't treated as an error: the current file is read
      // and offered as `theirs`, and the edits stay in the editor. The main save button is then
      // disabled until the user picks a version. Overwriting calls `save` again with `theirs` as
      // the base, so another change in between leads to the same question with newer content.
      if (!written.success) {
        if (failureIn(written.error).code !== 'propertiesChanged') throw written.error;
        return setTheirs(await read());
      }
      // The next write has to be based on the content that the host reports, which can differ from
      // the text that was sent, for example in its line breaks.
      base.current = written.value.content;
      stored.current = text;
      setTheirs(undefined);
      // Stays true if the user typed something during the write, so that those later edits can
      // still be saved.
      setIsEdited(typed.current !== text);
      toast.success(t('propertiesFile.propertiesSaved'), {
        description: t('propertiesFile.propertiesSavedDesc'),
      });
    }, t('propertiesFile.errorSavingProperties'));
  };

  const label = t('propertiesFile.openServerProperties');
  const isFiltered = filter.trim() !== '';
  // Reads the ref during rendering, which works because a change of the filter renders the dialog
  // again, and the search then covers unsaved edits too.
  const matchingLines = isFiltered ? linesWith(typed.current, filter) : [];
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
              disabled={(!isEdited || theirs !== undefined) && !isSaving}
              loading={isSaving}
              onClick={() => void save(base.current)}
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
            {theirs !== undefined && (
              <Notice
                tone="warning"
                title={t('propertiesFile.changedMeanwhile')}
                action={
                  <div className="flex gap-2">
                    <Button size="small" disabled={isSaving} onClick={() => show(theirs)}>
                      {t('propertiesFile.loadTheirs')}
                    </Button>
                    <Button size="small" disabled={isSaving} onClick={() => void save(theirs)}>
                      {t('propertiesFile.overwriteTheirs')}
                    </Button>
                  </div>
                }
              >
                <p>{t('propertiesFile.changedMeanwhileDesc')}</p>
              </Notice>
            )}
            <Input
              icon={<Search />}
              aria-label={t('propertiesFile.filterLines')}
              placeholder={t('propertiesFile.filterLines')}
              value={filter}
              onChange={(event) => setFilter(event.target.value)}
              end={
                isFiltered && (
                  <span role="status" className="shrink-0 text-xs text-muted">
                    {t('propertiesFile.matchCount', { count: matchingLines.length })}
                  </span>
                )
              }
            />
            {/* The editor stays mounted below the search results, to keep its cursor and undo history. */}
            <ColouredText
              key={content.reading}
              text={content.text}
              hidden={isFiltered}
              onTextChange={(text) => {
                typed.current = text;
                // Compares with the stored text, so undoing all edits by hand also disables the
                // save button again. Setting the same boolean again doesn't cause a render for
                // each key press.
                setIsEdited(text !== stored.current);
              }}
            />
            {isFiltered && (
              <ColouredText
                text={matchingLines.join('\n')}
                lockedNote={t('propertiesFile.clearFilterToEdit')}
              />
            )}
          </div>
        )}
      </Dialog>
    </>
  );
}
