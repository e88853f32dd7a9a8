/*
 * Shows the chosen modpack with its name and path, and lets the user remove it. If the pack's
 * loader and game version are certain, they appear as fixed badges. Otherwise two fields ask for
 * them, and the answers go into the same store from which the card reads, so the display follows
 * each correction.
 */
import { FileArchive, X } from 'lucide-react';
import { SERVER_KINDS } from '#shared/rules/server-kinds';
import type { LoaderType } from '#shared/types/server-record';
import { useTranslation } from '../../../../locales/useTranslation';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { Badge } from '../../../ui/Badge';
import { Card } from '../../../ui/Card';
import { Field } from '../../../ui/Field';
import { IconButton } from '../../../ui/IconButton';
import { Picker } from '../../../ui/Picker';
import { Select } from '../../../ui/Select';
import { useVersionLists } from '../version/useVersionLists';
import { UnansweredList } from '../version/VersionProblem';
import { changePack } from './change-pack';
import { correctingLoader, correctingVersion, removingPack } from './choosing-pack';

const LOADERS: readonly LoaderType[] = ['fabric', 'forge', 'neoforge', 'quilt'];
/**
 * Built once outside the components, as the labels come from a constant table and not from the
 * translations.
 */
const LOADER_OPTIONS = LOADERS.map((value) => ({ value, label: SERVER_KINDS[value].label }));

/** The details of the chosen modpack. Server packs often do not say exactly what they need. */
export function ChosenPackCard() {
  const { t } = useTranslation('setup');
  const { config, updateConfig } = useServerConfigStore();
  const { modpackPath, modpackName, isModrinth, loaderType, selectedMinecraftVersion } = config;
  // For a pack that is not from Modrinth, this stays false even when both values are filled in.
  // The fields therefore remain open and the user can still correct a wrong value.
  const isCertain = isModrinth && loaderType && selectedMinecraftVersion;
  return (
    <Card className="flex flex-col gap-4 p-4 shadow-none">
      <div className="flex items-center gap-3">
        <span className="grid size-11 shrink-0 place-items-center rounded-lg bg-raised text-muted">
          <FileArchive aria-hidden className="size-5" />
        </span>
        <div className="min-w-0 flex-1">
          <h2 className="truncate font-semibold">{modpackName}</h2>
          <p title={modpackPath} className="selectable truncate text-xs text-muted">
            {modpackPath}
          </p>
        </div>
        {isCertain && (
          <>
            <Badge>{SERVER_KINDS[loaderType].label}</Badge>
            <Badge>{selectedMinecraftVersion}</Badge>
          </>
        )}
        <IconButton label={t('setup.modpack.removeModpackAria')} onClick={() => updateConfig(removingPack())}>
          <X aria-hidden />
        </IconButton>
      </div>
      {!isCertain && <PackNeeds />}
    </Card>
  );
}

/**
 * The two answers take different paths. A new loader goes through changePack, which also removes
 * added mods that do not fit it. A new game version is written straight to the store, so it leaves
 * the list of mods alone.
 */
function PackNeeds() {
  const { t } = useTranslation('setup');
  const { config, updateConfig } = useServerConfigStore();
  const { serverType, loaderType, selectedMinecraftVersion: game } = config;
  // Before the loader is chosen, all versions of the game are possible.
  const listedType = loaderType ? serverType : 'vanilla';
  const { entries, problem } = useVersionLists(listedType, undefined).games;
  // Unstable versions are hidden, except the one already selected: without that exception, a pack
  // made for a snapshot would have a value that is missing from its own list. The result stays
  // undefined until the list has arrived.
  const options = entries
    ?.filter(({ stable, version }) => stable || version === game)
    .map(({ version }) => ({ value: version, label: version }));
  // The picker gets undefined while the versions are still awaited, but an empty list once loading
  // has failed. In that case the reason appears below the fields, across both columns.
  return (
    <div className="grid gap-4 sm:grid-cols-2">
      <Field label={t('setup.modpackInfo.modLoader')}>
        <Select
          options={LOADER_OPTIONS}
          value={loaderType}
          onValueChange={(loader) => changePack(correctingLoader(loader))}
          placeholder={t('setup.modpackInfo.selectLoader')}
        />
      </Field>
      <Field label={t('setup.modpackInfo.minecraftVersion')}>
        <Picker
          options={options ?? (problem === undefined ? undefined : [])}
          value={game}
          onValueChange={(version) => updateConfig(correctingVersion(config, version))}
          placeholder={t('setup.version.selectMcVersion')}
          searchLabel={t('setup.modpackInfo.searchVersions')}
          nothingFound={t('setup.modpackInfo.noVersions')}
        />
      </Field>
      {!entries && problem !== undefined && (
        <div className="sm:col-span-2">
          <UnansweredList serverType={listedType} version="" reason={problem} />
        </div>
      )}
    </div>
  );
}
