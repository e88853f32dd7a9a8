/*
 * Shows the message of the day as a button that looks like a text field and opens an editor. The
 * text shown and the text first given to the editor are the same property value, and saving hands
 * the new text to changeProperty under the same key.
 */
import { Pencil } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from '../../../../locales/useTranslation';
import { FieldContext, useValueField } from '../../../ui/field-context';
import { TEXT_CONTROL } from '../../../ui/text-control';
import { MotdEditorModal } from '../../edit/MotdEditorModal';
import { useProperty, useServerSettings } from './settings-context';

/** The server's message of the day, with a button that opens its editor. */
export function MotdEntry({ property }: { readonly property: string }) {
  const { t } = useTranslation('dashboard');
  const { server, changeProperty } = useServerSettings();
  const { value: motd } = useProperty(property);
  // The editor gets a number, so a value of '20' becomes 20.
  const maxPlayers = Number(useProperty('max-players').value);
  const [isOpen, setIsOpen] = useState(false);
  // Read outside the empty FieldContext below, so the button still gets the attributes of its row
  // while the controls in the editor don't.
  const field = useValueField();
  return (
    <>
      <button
        type="button"
        {...field}
        onClick={() => setIsOpen(true)}
        className={`${TEXT_CONTROL} flex h-8 items-center gap-2 pr-1.5 pl-2.5 text-left`}
      >
        <span className="min-w-0 flex-1 truncate font-mono text-xs">{motd || t('gameplay.defaultMotd')}</span>
        <span className="flex h-5 shrink-0 items-center gap-1.5 rounded-md bg-raised px-2 text-xs text-muted">
          <Pencil aria-hidden className="size-3" />
          {t('gameplay.editMotd')}
        </span>
      </button>
      {/* The label of this row does not belong to the controls inside. */}
      <FieldContext value={{}}>
        <MotdEditorModal
          open={isOpen}
          onClose={() => setIsOpen(false)}
          server={server}
          maxPlayers={maxPlayers}
          initialMotd={motd}
          onSave={(text) => changeProperty(property, text)}
        />
      </FieldContext>
    </>
  );
}
