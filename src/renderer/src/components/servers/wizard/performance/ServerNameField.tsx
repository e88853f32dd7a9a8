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
import { writtenNameOf } from './place-server';

/** The name also becomes that of the folder, and takes that form while it is written. */
export function ServerNameField() {
  const { t } = useTranslation('setup');
  const { config, updateConfig } = useServerConfigStore();
  const servers = useNamedServers();
  const written = writtenNameOf(config);
  const isTaken = isServerNameDuplicate(written, servers);
  const settle = () => {
    if (written.trim()) updateConfig({ serverName: toServerFolderName(written) });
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
        onChange={(event) => updateConfig({ serverName: event.target.value.replace(/\s+/g, '-') })}
        onBlur={settle}
      />
    </Field>
  );
}
