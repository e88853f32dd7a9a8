/*
 * Lets the user choose the game version, and the build where there is one, that the server runs
 * next. The choice is kept as one `program` value, so version and build change together. Picking
 * another version drops the build, since a build belongs to its version, while going back to the
 * server's own version restores its recorded build. If the version lists report an unanswered
 * request, the card shows that below the field.
 */
import { PackageCheck } from 'lucide-react';
import { serverKindOf } from '#shared/rules/server-kinds';
import type { ServerType } from '#shared/types/server-record';
import { useTranslation } from '../../../../locales/useTranslation';
import { SettingRow } from '../../../ui/SettingRow';
import { problemIn } from '../../wizard/version/choose-defaults';
import { useVersionLists } from '../../wizard/version/useVersionLists';
import { VersionField } from '../../wizard/version/VersionField';
import { UnansweredList } from '../../wizard/version/VersionProblem';
import { SettingsCard } from './SettingsCard';
import { useRecordSetting, useServerSettings } from './settings-context';

interface Props {
  readonly serverType: ServerType;
  readonly id: string;
  readonly className: string;
}

/** The version that the server runs after its next start. */
export function VersionCard({ serverType, ...props }: Props) {
  const { t } = useTranslation('dashboard');
  const { server } = useServerSettings();
  const { value: program, changed, change } = useRecordSetting('program');
  // An empty version is passed as undefined, meaning that none is chosen.
  const lists = useVersionLists(serverType, program.version || undefined);
  // Empty until the first program list has entries.
  const builds = lists.programs[0]?.list.entries ?? [];
  // The build that is used when the user chooses none.
  const newest = (builds.find(({ stable }) => stable) ?? builds[0])?.value;
  // The recorded pair, put back when the user returns to this version.
  const { version, paperBuild } = server;
  const problem = problemIn(lists, program.version || undefined);
  return (
    <SettingsCard
      {...props}
      title={t('version.title')}
      description={t('version.subtitle')}
      icon={PackageCheck}
    >
      <SettingRow
        label={t('version.selectNewVersion')}
        explanation={t(
          serverKindOf(serverType)?.hasBuilds
            ? 'version.selectNewVersionPaper'
            : 'version.selectNewVersionVanilla',
        )}
        low
        stacked
        changed={changed}
      >
        <VersionField
          serverType={serverType}
          lists={lists}
          game={program.version || undefined}
          onGameChange={(game) => change(game === version ? { version, paperBuild } : { version: game })}
          programs={{ selectedPaperBuild: program.paperBuild ?? Number(newest) }}
          onProgramChange={(_, build) => change({ ...program, paperBuild: Number(build) })}
        />
      </SettingRow>
      {problem?.kind === 'unanswered' && (
        <div className="px-4 py-2">
          <UnansweredList serverType={serverType} version={program.version} reason={problem.reason} />
        </div>
      )}
    </SettingsCard>
  );
}
