/*
 * Offers the search text, game version, source and upload button above the results. The typed text
 * is kept here and reaches the parent after a pause or on Enter, while version and source are
 * passed on at once. The version filter loads the list of releases itself, but only if the version
 * may be changed; otherwise it just shows the fixed one.
 */
import { CloudUpload, Search } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { ContentSource } from '#shared/types/content';
import { useStableCallback } from '../../../hooks/useStableCallback';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';
import { FilterButton } from '../../ui/FilterButton';
import { IconButton } from '../../ui/IconButton';
import { Input } from '../../ui/Input';
import { Menu } from '../../ui/Menu';
import { Picker, type PickerOption } from '../../ui/Picker';
import { SOURCES } from '../shared/SourceMark';
import type { SearchedSource } from './catalogues';

/** The search starts when the user has stopped typing for this long. */
const DEBOUNCE_MS = 280;

interface Props {
  readonly content: 'mods' | 'plugins';
  /** The searched text, which follows the typed text after a pause. */
  readonly query: string;
  readonly onQueryChange: (query: string) => void;
  readonly source: SearchedSource;
  readonly onSourceChange: (source: SearchedSource) => void;
  /** Empty for any. Without a function to change it, it is the server's version. */
  readonly gameVersion: string;
  readonly onGameVersionChange?: (gameVersion: string) => void;
  readonly onUpload?: () => void;
}

export function SearchFilters(props: Props) {
  const { content, query, source, onSourceChange, onUpload } = props;
  const { t } = useTranslation('dashboard');
  // Keeps the same identity across renders, so a new handler from the parent does not restart the
  // pause.
  const search = useStableCallback(props.onQueryChange);
  // Starts with the current query, so a search that was kept is visible again when the filters are
  // mounted.
  const [typed, setTyped] = useState(query);
  useEffect(() => {
    // Once the parent has taken over the text, both are equal and no further timer is needed.
    if (typed === query) return;
    // Each keystroke clears the timer before it. With keys at 0, 100 and 200 ms, a single search
    // starts at 480 ms.
    const pause = setTimeout(() => search(typed), DEBOUNCE_MS);
    return () => clearTimeout(pause);
  }, [typed, query, search]);

  const placeholder = t(
    content === 'plugins'
      ? 'dashboard.mods.modSearchDialog.searchPluginsPlaceholder'
      : 'dashboard.mods.modSearchDialog.searchModsPlaceholder',
  );
  // The satisfies check makes the compiler reject a source that has no label here.
  const sources = {
    all: t('dashboard.mods.modSearchDialog.bothSources'),
    modrinth: SOURCES.modrinth.name,
    curseforge: SOURCES.curseforge.name,
  } satisfies Record<SearchedSource, string>;
  return (
    <div className="flex shrink-0 flex-wrap gap-2">
      <Input
        role="searchbox"
        aria-label={placeholder}
        placeholder={placeholder}
        icon={<Search aria-hidden />}
        // The limit of the catalogues.
        maxLength={128}
        value={typed}
        onChange={(event) => setTyped(event.target.value)}
        onKeyDown={(event) => {
          // Enter skips the pause. While an input method is composing, Enter confirms the composed
          // characters and must not start a search.
          if (event.key === 'Enter' && !event.nativeEvent.isComposing) search(typed);
        }}
        className="w-auto! min-w-48 flex-1"
      />
      <VersionFilter {...props} />
      <Menu
        entries={(['all', 'modrinth', 'curseforge'] as const).map((value) => ({
          kind: 'check',
          id: value,
          label: sources[value],
          checked: value === source,
          // The entries look like check boxes but form a single choice: picking one replaces the
          // source.
          onCheckedChange: () => onSourceChange(value),
        }))}
      >
        <FilterButton
          label={t('dashboard.mods.modSearchDialog.sourceLabel')}
          activeValue={source === 'all' ? undefined : SOURCES[source satisfies ContentSource].name}
        />
      </Menu>
      {onUpload && (
        <IconButton label={t('dashboard.mods.modSearchDialog.upload')} onClick={onUpload}>
          <CloudUpload aria-hidden />
        </IconButton>
      )}
    </div>
  );
}

function VersionFilter({ gameVersion, onGameVersionChange }: Props) {
  const { t } = useTranslation(['dashboard', 'setup']);
  const [releases, setReleases] = useState<readonly string[]>();
  // The effect depends on this boolean and not on the function, which the parent creates anew on
  // each render; otherwise the versions would be requested again each time.
  const isOpenToChange = onGameVersionChange !== undefined;
  useEffect(() => {
    if (!isOpenToChange) return;
    host()
      .getMinecraftVersions()
      .then(
        ({ versions }) => setReleases(versions.filter(({ type }) => type === 'release').map(({ id }) => id)),
        () => setReleases([]),
      );
  }, [isOpenToChange]);

  const label = t('dashboard.mods.modSearchDialog.mcVersionLabel');
  // The empty string for any version gives undefined, so the button shows no active value.
  const activeValue = gameVersion
    ? t('dashboard.mods.modSearchDialog.mcVersionValue', { version: gameVersion })
    : undefined;
  // Stands after the hooks, because React needs them to run in the same order on each render.
  if (!onGameVersionChange) {
    return activeValue && <span className="self-center px-2 font-medium text-accent">{activeValue}</span>;
  }
  const any: PickerOption<string> = { value: '', label: t('dashboard.mods.modSearchDialog.anyVersion') };
  // The options stay undefined until the releases are loaded. After a failed load the list is
  // empty, so only the entry for any version remains.
  return (
    <Picker
      label={label}
      options={releases && [any, ...releases.map((value) => ({ value, label: value }))]}
      value={gameVersion}
      onValueChange={onGameVersionChange}
      searchLabel={t('setup.modpackInfo.searchVersions')}
      nothingFound={t('setup.modpackInfo.noVersions')}
      trigger={<FilterButton label={label} activeValue={activeValue} />}
    />
  );
}
