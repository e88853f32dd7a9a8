/*
 * Edits the server's name in the configuration store and warns when another server has it. Blanks
 * become hyphens during typing, and the full conversion to a folder name waits until the field
 * loses focus.
 */
import type { ChangeEvent } from 'react';
import {
  generateDefaultServerName,
  isServerNameDuplicate,
  toServerFolderName,
} from '#shared/rules/server-names';
import { useTranslation } from '../../../../locales/useTranslation';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { Field } from '../../../ui/Field';
import { Input } from '../../../ui/Input';
import { useNamedServers } from '../../creation/named-servers';
import { nameFieldText } from './place-server';

/**
 * A run of blanks becomes a single hyphen.
 */
const withoutBlanks = (text: string) => text.replace(/\s+/g, '-');

/** The name is also used for the folder, so it is converted while the user types. */
export function ServerNameField() {
  const { t } = useTranslation('setup');
  const { config, updateConfig } = useServerConfigStore();
  const servers = useNamedServers();
  const written = nameFieldText(config);
  const isTaken = isServerNameDuplicate(written, servers);
  const commit = () => {
    // A blank field is left alone, so the suggested name in the placeholder still applies.
    if (written.trim()) updateConfig({ serverName: toServerFolderName(written) });
  };
  const write = ({ currentTarget: field }: ChangeEvent<HTMLInputElement>) => {
    const caret = field.selectionStart ?? field.value.length;
    const joined = withoutBlanks(field.value);
    if (joined !== field.value) {
      // React moves the caret to the end when the value differs from the typed text.
      const place = withoutBlanks(field.value.slice(0, caret)).length;
      // The value must be set before the caret, since setting it moves the caret. With "a  b" and
      // the caret at 3, the text before it becomes "a-", so the caret goes to 2.
      field.value = joined;
      field.setSelectionRange(place, place);
    }
    updateConfig({ serverName: joined });
  };
  return (
    <Field
      label={t('setup.performance.nameServer')}
      error={isTaken ? t('setup.performance.serverNameInUseDesc') : undefined}
    >
      <Input
        value={written}
        placeholder={generateDefaultServerName(servers)}
        maxLength={60}
        onChange={write}
        onBlur={commit}
      />
    </Field>
  );
}
