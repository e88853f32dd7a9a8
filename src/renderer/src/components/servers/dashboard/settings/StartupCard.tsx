/*
 * Shows the settings that decide how the server's program is started: the Java to use, three
 * switches and the extra JVM arguments. Each row reads and changes one record field through
 * `useRecordSetting`, so the card holds no values of its own. The Java row differs from the
 * others, because a program picked by hand is also written to the server's record at once. A
 * custom start script locks the rows for the window and for the arguments.
 */
import { Rocket } from 'lucide-react';
import { useState } from 'react';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { failureText } from '../../../../lib/failure-text';
import { host } from '../../../../lib/host';
import { useTranslation } from '../../../../locales/useTranslation';
import { Button } from '../../../ui/Button';
import { Input } from '../../../ui/Input';
import { SettingRow } from '../../../ui/SettingRow';
import { Switch } from '../../../ui/Switch';
import { updateServer } from '../../edit/write-properties';
import { JavaSelect } from '../../wizard/version/JavaSelect';
import { isWithin, javaOfNextStart } from '../../wizard/version/java-rules';
import { useCompatibleJava } from '../../wizard/version/useCompatibleJava';
import { cleanJvmText, RECORD_FIELDS, type StartupSwitch } from './record-fields';
import { SettingsCard } from './SettingsCard';
import { useRecordSetting, useServerSettings } from './settings-context';

interface Props {
  readonly id: string;
  readonly className: string;
}

/** The settings for starting the server's program. */
export function StartupCard(props: Props) {
  const { t } = useTranslation('dashboard');
  const { server } = useServerSettings();
  // One value serves as both flag and reason: the rows are disabled whenever `locked` is not
  // undefined, and show the same text as their description.
  const scriptNote = server.hasCustomStartScript ? t('startupJvm.customStartupScript') : undefined;
  return (
    <SettingsCard
      {...props}
      title={t('startupJvm.title')}
      description={t('startupJvm.subtitle')}
      icon={Rocket}
    >
      <JavaRow />
      <SwitchRow field="startOnAppLaunch" />
      <SwitchRow field="autoRestartOnCrash" />
      <SwitchRow field="enableNogui" locked={scriptNote} />
      <ArgumentsRow locked={scriptNote} />
    </SettingsCard>
  );
}

function JavaRow() {
  const { t } = useTranslation('dashboard');
  const { t: wizardText } = useTranslation('setup');
  const { server } = useServerSettings();
  const { value: javaPath, changed, change } = useRecordSetting('javaPath');
  // The version comes from the setting and not from `server.version`, so the Java check follows
  // the version chosen in the settings.
  const { value: program } = useRecordSetting('program');
  // No Java version is passed, so `problem` names the supported versions whichever Java is chosen.
  const { offered, needs, problem } = useCompatibleJava(
    { serverType: server.serverType, versionId: program.version, javaPath, by: 'user' },
    () => {},
  );
  // True from the click until the picker and the save have both ended. It disables the list and
  // shows the button as loading.
  const [isPicking, setIsPicking] = useState(false);
  const [refusal, setRefusal] = useState<string>();
  // The list selects the Java that the next start would use, which can differ from the stored
  // path. Until the list has arrived, an empty one stands in for it.
  const selectedPath = javaOfNextStart(javaPath, offered ?? [], needs);
  // Undefined while the list is loading or when the selected path is not in it. In that case no
  // incompatibility is reported, because the version is not known.
  const major = offered?.find(({ path }) => path === selectedPath)?.majorVersion;
  const isIncompatible = major !== undefined && !isWithin(major, needs);

  // Asks the main process for a Java program, puts the path into the setting and then saves it.
  // Every way out passes through `finally`, so the button becomes usable again after a cancel, a
  // refusal or an error.
  const pick = async () => {
    setIsPicking(true);
    setRefusal(undefined);
    try {
      const picked = await host().ipc.invoke(IPC_CHANNELS.JAVA_SELECT_MANUAL);
      // Cancelling is not an error, so it leaves the setting as it was and shows no message. This
      // test must come before the general one below, which would report it as a failure.
      if (!picked.success && picked.isCancelled) return;
      if (!picked.success) {
        // A general text stands in when the answer carries no failure of its own.
        return setRefusal(picked.failure ? failureText(picked) : t('startupJvm.javaSelectError'));
      }
      // The setting changes before the save is awaited, so the picked path is already in the field
      // if `updateServer` throws.
      change(picked.path);
      // Saved at once. After a failure it stays an unsaved change.
      await updateServer(server.id, { javaPath: picked.path });
    } catch (problem) {
      // This `problem` is the thrown error and hides the outer `problem`, the text about supported
      // versions.
      setRefusal(failureText(problem));
    } finally {
      setIsPicking(false);
    }
  };

  return (
    <SettingRow
      label={t('startupJvm.javaExecutable')}
      explanation={t('startupJvm.javaExecutableDesc')}
      low
      stacked
      changed={changed}
    >
      <div className="flex flex-wrap gap-2">
        <div className="min-w-40 flex-1">
          <JavaSelect
            javas={offered}
            needs={needs}
            selectedPath={selectedPath}
            // A command without a folder is looked up in the PATH at each start.
            placeholder={/[\\/]/.test(javaPath) ? javaPath : t('startupJvm.javaOfComputer')}
            onValueChange={({ path }) => change(path)}
            disabled={isPicking}
          />
        </div>
        <Button loading={isPicking} onClick={() => void pick()}>
          {t(isPicking ? 'startupJvm.selecting' : 'startupJvm.selectJavaManually')}
        </Button>
        {isIncompatible && problem && (
          <p className="w-full text-xs text-starting">
            {problem}
            {wizardText('setup.java.currentSuffix', { version: major })}
          </p>
        )}
        {refusal && (
          <p role="alert" className="w-full text-xs text-danger">
            {refusal}
          </p>
        )}
      </div>
    </SettingRow>
  );
}

interface SwitchRowProps {
  readonly field: StartupSwitch;
  /** Why the setting cannot be changed. */
  readonly locked?: string;
}

function SwitchRow({ field, locked }: SwitchRowProps) {
  const { t } = useTranslation('dashboard');
  // The explanation is found by adding "Desc" to this label's key, so a field used here needs both
  // texts.
  const { label } = RECORD_FIELDS[field];
  const { value, changed, change } = useRecordSetting(field);
  return (
    <SettingRow label={t(label)} description={locked} explanation={t(`${label}Desc`)} low changed={changed}>
      <Switch
        checked={value}
        onCheckedChange={change}
        disabled={locked !== undefined}
        stateText={t(value ? 'settingField.enabled' : 'settingField.disabled')}
      />
    </SettingRow>
  );
}

function ArgumentsRow({ locked }: { readonly locked?: string }) {
  const { t } = useTranslation('dashboard');
  const { server } = useServerSettings();
  // The text is stored as typed and cleaned only when the input loses focus, so that it is not
  // rewritten under the user's cursor.
  const { value, changed, change } = useRecordSetting('jvmText');
  // The saved arguments as one line. The row shows them only while there is no unsaved change, and
  // an empty or absent list hides the line.
  const current = (server.jvmArgs ?? []).join(' ');
  return (
    <SettingRow
      label={t('startupJvm.extraJvmArgs')}
      description={locked}
      explanation={t('startupJvm.extraJvmArgsDesc')}
      low
      stacked
      changed={changed}
    >
      <Input
        mono
        value={value}
        onChange={(event) => change(event.target.value)}
        onBlur={() => change(cleanJvmText(value))}
        disabled={locked !== undefined}
        placeholder={t('startupJvm.extraJvmArgsDesc')}
      />
      {current && !changed && (
        <p className="selectable text-xs text-muted">
          {t('startupJvm.currentJvmArgs')} <code className="font-mono break-all">{current}</code>
        </p>
      )}
    </SettingRow>
  );
}
