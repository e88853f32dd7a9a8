/*
 * Renders one piece of a server's content as a project card with its versions, loaders, source,
 * switch and remove button. The supported versions are worked out first, because the version text,
 * the warning for other game versions and the loader labels all depend on whether that list is
 * empty. The card keeps no state of its own: switching and removing go straight to the callbacks
 * in the props, and the two lock texts decide whether these controls react.
 */
import { Trash2, TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import { modLoadersAmong } from '#shared/rules/catalogue-records';
import { filterSemverMcTags, mcVersionStringsCompatible } from '#shared/rules/content-compatibility';
import { compareNewestFirst } from '#shared/rules/loader-versions';
import { SERVER_KINDS } from '#shared/rules/server-kinds';
import { useTranslation } from '../../../locales/useTranslation';
import { Badge } from '../../ui/Badge';
import { IconButton } from '../../ui/IconButton';
import { ProjectCard } from '../../ui/ProjectCard';
import { Switch } from '../../ui/Switch';
import { Tooltip } from '../../ui/Tooltip';
import { SOURCES } from '../shared/SourceMark';

interface Props {
  readonly name: string;
  readonly iconUrl?: string;
  /** The application's own picture, for content that is in no catalogue. */
  readonly picture?: ReactNode;
  readonly description?: string;
  /**
   * Shown only if neither the version number of a modpack nor the description has any text.
   */
  readonly fileName?: string;
  readonly mcVersion?: string;
  /**
   * Takes precedence over mcVersion, which counts only if no entry here passes the filter.
   */
  readonly supportedMcVersions?: readonly string[];
  readonly loaders?: readonly string[];
  /** "modrinth", "curseforge" or "custom". */
  readonly source?: string;
  /** The server's game version. Content that does not support it is marked. */
  readonly serverVersion?: string;
  /** The version of a modpack. */
  readonly versionNumber?: string;
  readonly isModpack?: boolean;
  /** A mod for players that is also installed on the server. */
  readonly alsoOnServer?: boolean;
  /**
   * Hides the switch, the badge for the server and the remove button, and gives the card a busy
   * status.
   */
  readonly installing?: boolean;
  /**
   * Counts as true when left out, so content without this state is not dimmed.
   */
  readonly enabled?: boolean;
  /** Adds a switch to the card. */
  readonly onToggleEnabled?: (enabled: boolean) => void;
  /** Why the switch is disabled. */
  readonly toggleLocked?: string;
  /** Adds a button that removes the content. */
  readonly onRemove?: () => void;
  /** Why the content cannot be removed here; the button is then disabled. */
  readonly removeLocked?: string;
}

const SHOWN_VERSIONS = 3;

/**
 * A modpack yields an empty list, even if versions are given.
 */
function versionsOf({ supportedMcVersions, mcVersion, isModpack }: Props): readonly string[] {
  if (isModpack) return [];
  const supported = filterSemverMcTags(supportedMcVersions);
  // The emptiness check comes after the filter, so a list with nothing but unusable tags also
  // falls back to mcVersion. toSorted returns a new array and leaves the arrays it gets unchanged.
  return (supported.length > 0 ? supported : filterSemverMcTags([mcVersion])).toSorted(compareNewestFirst);
}

/** Content of a server: a mod, a plugin, a modpack or the user's own file. */
export function InstalledModCard(props: Props) {
  const {
    name,
    iconUrl,
    description,
    fileName,
    source,
    versionNumber,
    isModpack,
    alsoOnServer,
    serverVersion = '',
  } = props;
  const { installing = false, enabled = true, onToggleEnabled, toggleLocked, onRemove, removeLocked } = props;
  const { t } = useTranslation(['dashboard', 'setup']);
  // An empty list turns off the version text, the warning and the loader labels together.
  const versions = versionsOf(props);
  // With five versions this is 2, so the first three are followed by "+2". With three it is 0 and
  // with one it is -2; neither adds a suffix.
  const more = versions.length - SHOWN_VERSIONS;
  const shownVersions = [...versions.slice(0, SHOWN_VERSIONS), ...(more > 0 ? [`+${more}`] : [])].join(' ');
  // "1.21" includes all versions of that line.
  const isForOtherVersions =
    versions.length > 0 &&
    !versions.some(
      (version) =>
        mcVersionStringsCompatible(serverVersion, version) ||
        mcVersionStringsCompatible(version, serverVersion),
    );
  // Entries that do not apply are false, undefined or an empty string, and the filter at the end
  // removes them. A source that SOURCES does not contain gets the label for custom content, while
  // a missing source gets no label.
  const details: readonly ReactNode[] = [
    !enabled && (
      <strong key="disabled" className="font-semibold">
        {t('dashboard.mods.installedModCard.disabledBadge')}
      </strong>
    ),
    isModpack && t('dashboard.mods.installedModCard.modpackBadge'),
    isForOtherVersions ? (
      <span
        key="versions"
        title={t('dashboard.mods.installedModCard.otherVersion')}
        className="text-starting"
      >
        <TriangleAlert aria-hidden className="mr-1 -mt-0.5 inline size-3.5" />
        {shownVersions}
      </span>
    ) : (
      shownVersions
    ),
    ...(versions.length > 0 ? modLoadersAmong(props.loaders ?? []) : []).map(
      (loader) => SERVER_KINDS[loader].label,
    ),
    !isModpack &&
      source &&
      (SOURCES[source as keyof typeof SOURCES]?.name ?? t('dashboard.mods.installedModCard.customSource')),
  ].filter(Boolean);
  // Takes the first text that is not blank after trimming. A modpack with a blank version number
  // and the description "Magic" gets "Magic"; for other content the version number is ignored.
  const subtitle = [isModpack && versionNumber, description, fileName]
    .map((text) => (text ? text.trim() : ''))
    .find(Boolean);
  // The lock is compared with undefined, so an empty text also disables the switch. The tooltip
  // then shows a general reason instead.
  const toggle = onToggleEnabled && (
    <Switch
      soft
      label={t('dashboard.mods.installedModCard.toggleAria', { name })}
      checked={enabled}
      disabled={toggleLocked !== undefined}
      onCheckedChange={onToggleEnabled}
    />
  );
  // The remove button appears if it can remove or has a reason why it cannot. When locked, its
  // label is that reason and its click handler is left out, because aria-disabled alone does not
  // stop clicks.
  return (
    <ProjectCard
      name={name}
      icon={iconUrl}
      picture={props.picture}
      description={subtitle || (installing ? t('dashboard.mods.installedModCard.installingSubtitle') : '')}
      details={details}
      dim={!enabled}
      busy={installing ? t('dashboard.mods.installedModCard.installingStatus') : undefined}
      control={
        !installing && (
          <span className="flex items-center gap-2">
            {alsoOnServer && <Badge>{t('dashboard.mods.installedModCard.alsoOnServer')}</Badge>}
            {toggle && toggleLocked !== undefined ? (
              <Tooltip text={toggleLocked || t('dashboard.mods.installedModCard.cannotBeDisabled')}>
                <span className="flex">{toggle}</span>
              </Tooltip>
            ) : (
              toggle
            )}
          </span>
        )
      }
      tools={
        (onRemove || removeLocked !== undefined) &&
        !installing && (
          <IconButton
            size="small"
            label={removeLocked ?? t('setup.modlike.remove', { name })}
            aria-disabled={removeLocked !== undefined || undefined}
            onClick={removeLocked === undefined ? onRemove : undefined}
            className={removeLocked === undefined ? undefined : 'cursor-not-allowed opacity-50'}
          >
            <Trash2 aria-hidden />
          </IconButton>
        )
      }
    />
  );
}
