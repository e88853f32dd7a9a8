/*
 * Draws a menu button for game versions and one for mod loaders, and keeps no selection of its
 * own. A click on an entry builds a new list from the current one and passes it up, wrapped in an
 * object with just the key that changed. The owner has to merge that change into its own filters
 * and pass the result back in, or the check marks stay as they were.
 */
import { MOD_LOADERS } from '#shared/rules/catalogue-records';
import { SERVER_KINDS } from '#shared/rules/server-kinds';
import type { LoaderType } from '#shared/types/server-record';
import type { TextKey } from '../../../locales/keys';
import { useTranslation } from '../../../locales/useTranslation';
import { FilterButton } from '../../ui/FilterButton';
import { Menu } from '../../ui/Menu';
import type { Fit } from './pack-choice';

interface Props extends Fit {
  /** The game versions to choose from, the newest first. */
  readonly gameOptions: readonly string[];
  readonly loaderOptions?: readonly LoaderType[];
  readonly onChange: (change: Partial<Fit>) => void;
}

interface FilterProps<Value extends string> {
  readonly label: TextKey<'setup'>;
  readonly any: TextKey<'setup'>;
  readonly options: readonly { readonly value: Value; readonly label: string }[];
  readonly chosen: readonly Value[];
  readonly onChange: (chosen: readonly Value[]) => void;
}

/** The button names a single choice, and counts several. */
function Filter<Value extends string>({ label, any, options, chosen, onChange }: FilterProps<Value>) {
  const { t } = useTranslation('setup');
  const [first, ...more] = chosen;
  // With ['1.20.1', '1.19.2'] the button shows the text for a count of 2, with ['fabric'] the
  // label of that option. A chosen value that is not among the options is shown as it is, and an
  // empty list gives undefined.
  const activeValue =
    more.length > 0
      ? t('setup.modpack.mcVersionSelected', { count: chosen.length })
      : first && (options.find(({ value }) => value === first)?.label ?? first);
  return (
    <Menu
      align="start"
      entries={[
        {
          kind: 'check',
          id: 'any',
          label: t(any),
          checked: chosen.length === 0,
          // Ignores the new state, so a click on the entry while it is checked leaves the list
          // empty.
          onCheckedChange: () => onChange([]),
        },
        { kind: 'separator', id: 'separator' },
        ...options.map(({ value, label: name }) => ({
          kind: 'check' as const,
          id: value,
          label: name,
          checked: chosen.includes(value),
          // A new value goes to the end, so the first one chosen stays first; PackDetails hands
          // that one to VersionChoice.
          onCheckedChange: (isChosen: boolean) =>
            onChange(isChosen ? [...chosen, value] : chosen.filter((other) => other !== value)),
        })),
      ]}
    >
      <FilterButton label={t(label)} activeValue={activeValue} />
    </Menu>
  );
}

/** Filters modpacks by game version and mod loader. */
export const FitFilters = ({
  gameVersions,
  loaders,
  gameOptions,
  loaderOptions = MOD_LOADERS,
  onChange,
}: Props) => (
  <>
    <Filter
      label="setup.modpack.mcVersion"
      any="setup.modpack.mcVersionAny"
      options={gameOptions.map((value) => ({ value, label: value }))}
      chosen={gameVersions}
      onChange={(chosen) => onChange({ gameVersions: chosen })}
    />
    <Filter
      label="setup.modpack.loader"
      any="setup.modpack.loaderAny"
      options={loaderOptions.map((value) => ({ value, label: SERVER_KINDS[value].label }))}
      chosen={loaders}
      onChange={(chosen) => onChange({ loaders: chosen })}
    />
  </>
);
