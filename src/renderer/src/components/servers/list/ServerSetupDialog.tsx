/*
 * Collects what this computer needs to run a server that was shared: a folder, a Java
 * installation, an amount of memory and the choice of backups. The form holds just the changes,
 * and the other values are derived at each render from the shared record, the preferences and the
 * defaults. Java differs: a child component proposes an installation, which goes into the form,
 * and reports whether it fits. Confirming first checks the folder and finds a unique path with the
 * dialog still open, then closes it and passes the setup to the host, while the phantom server
 * store marks the server as being set up.
 */
import { useEffect, useState } from 'react';
import { editionOf } from '#shared/rules/server-kinds';
import { DEFAULT_NEW_SERVER_BACKUP } from '#shared/rules/wizard-config';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { WizardConfig } from '#shared/types/wizard-config';
import { attempt } from '../../../lib/attempt';
import { toastFailure } from '../../../lib/failure-text';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';
import { useSystemInfo } from '../../../stores/usePerformanceSettingsStore';
import { useUserPreferencesSelector } from '../../../stores/useUserPreferencesGlobalStore';
import { useCloudServers } from '../../online/shared/cloud-row-hooks';
import {
  type PhantomServerRecord,
  setupTypeOf,
  usePhantomServersStore,
} from '../../online/shared-world/phantom-servers';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { SettingRow } from '../../ui/SettingRow';
import { Switch } from '../../ui/Switch';
import { generateUniqueServerPath } from '../creation/unique-server-path';
import { checkServerFolder } from '../wizard/performance/place-server';
import { RamAllocation } from '../wizard/performance/RamAllocation';
import { MIN_RAM, recommendedRam } from '../wizard/performance/ram-rules';
import { SaveLocation } from '../wizard/performance/SaveLocation';
import { JavaCard } from '../wizard/version/JavaCard';
import { useCompatibleJava } from '../wizard/version/useCompatibleJava';

/**
 * The limit in MB for an amount taken over from the shared server. It is not applied here to an
 * amount that the user picks.
 */
const MAX_RAM = 32_768;
/**
 * One array for all renders with the dialog closed, so the hook gets the same reference each time.
 */
const NO_IDS: readonly string[] = [];

/** The user's changes. All other values are proposed by the dialog. */
interface Form {
  /**
   * `isByHand` tells the user's own pick from a proposal of the application. The compatibility
   * hook receives this difference as `by`.
   */
  readonly java?: { readonly path: string; readonly majorVersion: number; readonly isByHand: boolean };
  readonly ram?: number;
  readonly folder?: string;
  readonly isBackedUp?: boolean;
}

interface Props {
  readonly server: PhantomServerRecord;
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

/** The local settings of a shared server. Its files are downloaded at the first start. */
export function ServerSetupDialog({ server, open, onOpenChange }: Props) {
  const { t } = useTranslation('setup');
  /** The Cancel button keeps these for the next opening; closing the dialog in another way discards them. */
  const [form, setForm] = useState<Form>({});
  // Reported by `Java` in an effect. It starts as false, so a server that needs Java cannot be set
  // up before the first check has ended.
  const [isJavaFitting, setIsJavaFitting] = useState(false);
  const [isPlacing, setIsPlacing] = useState(false);
  const systemInfo = useSystemInfo(open);
  useCloudServers(open ? [server.id] : NO_IDS); // loads the row with its mods
  const usualFolder = useUserPreferencesSelector((preferences) => preferences.defaultServerDirectory);

  const { serverType, kind, isModpack } = setupTypeOf(server);
  const isBedrock = editionOf(serverType) === 'bedrock';
  // Used for the recommended memory and also spread into `RamAllocation`, so both judge the same
  // kind of server.
  const needs = {
    serverType: serverType as WizardConfig['serverType'],
    isModpack,
    isModded: kind?.content === 'mods',
  };
  // A missing amount, zero or one below `MIN_RAM` is ignored, so the recommendation applies. A
  // greater amount than the limit is cut: 40000 becomes 32768.
  const hostRam = server.ramMb && server.ramMb >= MIN_RAM ? Math.min(server.ramMb, MAX_RAM) : undefined;
  const ram = form.ram ?? hostRam ?? recommendedRam(needs);
  // The folder stays empty if neither the user nor the preferences name one, and the setup button
  // is then disabled.
  const folder = form.folder ?? usualFolder ?? '';
  const isBackedUp = form.isBackedUp ?? DEFAULT_NEW_SERVER_BACKUP.autoBackupEnabled;
  // Bedrock servers are shown neither the Java card nor the memory setting, so these must not
  // block them. For others even an untouched proposal can: a shared amount of 16000 with 12000
  // available has to be lowered first.
  const hasAll = isBedrock || (form.java !== undefined && isJavaFitting && ram <= systemInfo.availableRam);

  // The order of the steps matters. A folder that fails the check is reported while the dialog is
  // open and the form intact, so the user can pick another. The server is marked and the dialog
  // closed once a path has been found.
  const setUp = async () => {
    // Takes out the fields that are sent under another name or not at all. The rest is spread
    // first into the message, so the values below it win, and `autoBackupEnabled` stands after the
    // default backup settings because it has to override theirs.
    const { id, name, version, ramMb: _, owner: _owner, isOwn: _own, ...settings } = server;
    const { setSettingUp } = usePhantomServersStore.getState();
    setIsPlacing(true);
    let saveLocation: string;
    try {
      await checkServerFolder(folder, serverType);
      saveLocation = (await generateUniqueServerPath(folder, name)).fullPath;
    } catch (reason) {
      return toastFailure(t('localSetup.failedToStartSetup'), reason);
    } finally {
      // Runs after the `return` in `catch` as well, so the button does not stay in its loading
      // state after a failure.
      setIsPlacing(false);
    }
    setSettingUp(id, true);
    onOpenChange(false);
    await attempt(t('localSetup.failedToSetUpServer'), () =>
      host().ipc.invoke(IPC_CHANNELS.LOCAL_SETUP_SERVER, {
        ...settings,
        ...DEFAULT_NEW_SERVER_BACKUP,
        serverName: name,
        serverType,
        minecraftVersion: version,
        saveLocation,
        ramAllocation: ram,
        javaPath: form.java?.path ?? '',
        supabaseId: id,
        autoBackupEnabled: isBackedUp,
      }),
    );
    setSettingUp(id, false);
  };

  return (
    <Dialog
      open={open}
      onOpenChange={() => {
        // The argument is ignored, because a change reported by the open dialog can just mean
        // closing. The Cancel button and `setUp` call the prop directly and so leave the form as
        // it is.
        setForm({});
        onOpenChange(false);
      }}
      width="medium"
      title={t('localSetup.dialogTitle')}
      description={`${server.name} · ${t('localSetup.dialogDescription')}`}
      footer={
        <>
          <Button variant="quiet" onClick={() => onOpenChange(false)}>
            {t('common.cancel')}
          </Button>
          <Button
            variant="main"
            disabled={!hasAll || !folder}
            loading={isPlacing}
            onClick={() => void setUp()}
          >
            {t('localSetup.setupServerButton')}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-4">
        <SaveLocation
          serverType={serverType}
          folder={folder}
          onFolderChange={(picked) => setForm({ ...form, folder: picked })}
        />
        {!isBedrock && (
          <>
            <Java
              // Which Java fits a modpack depends on its mod loader.
              serverType={isModpack ? (server.loaderType ?? 'fabric') : serverType}
              version={server.version}
              java={form.java}
              onJavaChange={(java) => setForm((before) => ({ ...before, java }))}
              onFitting={setIsJavaFitting}
            />
            <RamAllocation
              {...needs}
              ram={ram}
              systemInfo={systemInfo}
              onRamChange={(next) => setForm({ ...form, ram: next })}
            />
          </>
        )}
        <div className="rounded-xl border">
          <SettingRow
            label={t('setup.performance.automatedBackups')}
            description={t('setup.performance.automatedBackupsDesc')}
          >
            <Switch checked={isBackedUp} onCheckedChange={(next) => setForm({ ...form, isBackedUp: next })} />
          </SettingRow>
        </div>
      </div>
    </Dialog>
  );
}

interface JavaProps {
  readonly serverType: string;
  readonly version: string;
  readonly java: Form['java'];
  /**
   * Also called without a click, when the hook proposes an installation. The parent merges it into
   * the latest form, not into the one of its last render, so a change made in the meantime is not
   * lost.
   */
  readonly onJavaChange: (java: NonNullable<Form['java']>) => void;
  readonly onFitting: (isFitting: boolean) => void;
}

/**
 * Connects the compatibility check with the card. A proposal and a pick by hand reach the parent
 * through the same callback and come back as `java`, so the check judges what the form holds.
 */
function Java({ serverType, version, java, onJavaChange, onFitting }: JavaProps) {
  const chosen = { javaPath: java?.path ?? '', javaMajorVersion: java?.majorVersion };
  const offer = useCompatibleJava(
    { ...chosen, serverType, versionId: version, by: java?.isByHand ? 'user' : 'application' },
    ({ path, majorVersion }) => onJavaChange({ path, majorVersion, isByHand: false }),
  );
  // While a check is running the installation counts as unfit, so the setup cannot start on the
  // result for an earlier choice.
  const isFitting = !offer.problem && !offer.isChecking;
  // An effect is needed because a component must not set the state of its parent while rendering.
  // The parent passes a state setter, whose identity is stable, so this runs on mount and when the
  // result changes.
  useEffect(() => onFitting(isFitting), [isFitting, onFitting]);
  return (
    <JavaCard
      {...offer}
      {...chosen}
      choose={({ path, majorVersion }) => onJavaChange({ path, majorVersion, isByHand: true })}
    />
  );
}
