/*
 * Builds the version picker from the loaded lists: the games become options with badges, and each
 * program of the server type gets a ProgramVersionPicker below them. It stores no choice itself;
 * the chosen versions come in as props and changes leave through the two callbacks. Only the wish
 * to see unfinished versions is shared, through the version selector store.
 */
import { type ReactNode, useMemo } from 'react';
import type { VersionFilter } from '#shared/rules/content-compatibility';
import { isGeyserCompatible } from '#shared/rules/geyser-compatibility';
import type { VersionChoice } from '#shared/rules/loader-versions';
import { serverKindOf } from '#shared/rules/server-kinds';
import type { ServerType } from '#shared/types/server-record';
import type { ProgramVersions } from '#shared/types/wizard-config';
import { failureText } from '../../../../lib/failure-text';
import { useTranslation } from '../../../../locales/useTranslation';
import { useVersionSelectorStore } from '../../../../stores/useVersionSelectorStore';
import { Badge } from '../../../ui/Badge';
import { Checkbox } from '../../../ui/Checkbox';
import { Picker } from '../../../ui/Picker';
import { ProgramVersionPicker } from './ProgramVersionPicker';
import { type ProgramSource, type ProgramVersion, VERSION_SOURCES } from './sources';
import { useGeyserVersions, type VersionLists } from './useVersionLists';

interface Props {
  readonly serverType: ServerType;
  readonly lists: VersionLists;
  readonly game: string | undefined;
  readonly onGameChange: (game: string) => void;
  readonly programs: ProgramVersions;
  /**
   * The field is the key in the config, such as selectedPaperBuild, so a caller can use it
   * directly for a change.
   */
  readonly onProgramChange: (field: ProgramSource['field'], value: ProgramVersion['value']) => void;
  readonly allows?: VersionFilter;
  /** Shown beside the chosen version. */
  readonly mark?: ReactNode;
  /** Other choices that depend on the version. */
  readonly children?: ReactNode;
}

/** The game version and its dependent choices, for all kinds of server. */
export function VersionField(props: Props) {
  const { serverType, lists, game, onGameChange, programs, onProgramChange, allows, mark, children } = props;
  const { t } = useTranslation('setup');
  const { showSnapshots, setShowSnapshots } = useVersionSelectorStore();
  const geyserVersions = useGeyserVersions();
  const { entries, problem } = lists.games;
  // A type without an entry gives neither value, so the checkbox for unfinished versions and the
  // Geyser badges are left out.
  const { unfinished, geyser } = VERSION_SOURCES[serverType] ?? {};

  const options = useMemo(() => {
    // The first match counts as the newest, so the list has to be sorted from new to old. The
    // search covers the full list: if allows hides 1.21.4 as the latest release, 1.21.1 does not
    // inherit its badge.
    const newest = {
      finished: entries?.find(({ stable }) => stable),
      unfinished: entries?.find(({ stable }) => !stable),
    };
    const badgeOf = (entry: VersionChoice) => {
      if (entry === newest.finished) return t('setup.version.latestRelease');
      if (entry.stable || !unfinished) return undefined;
      // Only types whose unfinished versions are called snapshots mark the newest one specially.
      // For the others, all unfinished versions carry the same badge.
      const isNewestSnapshot = entry === newest.unfinished && unfinished.badge === 'setup.version.snapshot';
      return t(isNewestSnapshot ? 'setup.version.latestSnapshot' : unfinished.badge);
    };
    const geyserMeaning = [
      t('setup.version.geyserCompatible'),
      ...(serverKindOf(serverType)?.content === 'plugins' ? [t('setup.version.paperGeyserDesc')] : []),
    ].join('\n');
    // The chosen version stays visible although it is unfinished and the checkbox is off;
    // otherwise the picker would hold a value without an option. The filter allows has no such
    // exception, and without that filter each version passes.
    return entries
      ?.filter(({ version }) => allows?.(version) ?? true)
      .filter(({ stable, version }) => stable || showSnapshots || version === game)
      .map((entry) => {
        const badge = badgeOf(entry);
        return {
          value: entry.version,
          label: entry.version,
          end: (
            <>
              {badge && <Badge tone={entry.stable ? 'plain' : 'starting'}>{badge}</Badge>}
              {geyser && isGeyserCompatible(serverType, entry.version, geyserVersions) && (
                <Badge tone="accent" title={geyserMeaning}>
                  {t('setup.version.geyser')}
                </Badge>
              )}
            </>
          ),
        };
      });
  }, [entries, allows, showSnapshots, game, serverType, geyserVersions, unfinished, geyser, t]);

  // A lone program can use two rows. Several programs share the space and get one row each.
  const sections = lists.programs.map((program) => (
    <ProgramVersionPicker
      key={program.field}
      program={program}
      value={programs[program.field]}
      onValueChange={(value) => onProgramChange(program.field, value)}
      rows={lists.programs.length === 1 ? 2 : 1}
    />
  ));
  const isLoading = !entries && !problem;
  // Options are undefined while loading but an empty list after a failure, so the picker can show
  // the reason as its text for no results. The lower part needs a chosen game and at least one
  // program, so children do not appear for a type without programs. They share an array with the
  // sections, which is why the Geyser switch has a key, and the filter removes them if absent.
  return (
    <Picker
      options={options ?? (problem === undefined ? undefined : [])}
      value={game}
      onValueChange={onGameChange}
      placeholder={t(isLoading ? 'setup.version.loading' : 'setup.version.selectMcVersion')}
      searchLabel={t('setup.version.searchMcVersions')}
      nothingFound={!entries && problem ? failureText(problem) : t('setup.version.noMcVersionFound')}
      mark={mark}
      filter={
        unfinished &&
        entries?.some(({ stable }) => !stable) && (
          <Checkbox checked={showSnapshots} onCheckedChange={setShowSnapshots}>
            {t(unfinished.show)}
          </Checkbox>
        )
      }
    >
      {sections.length > 0 && game ? [...sections, children].filter(Boolean) : undefined}
    </Picker>
  );
}
