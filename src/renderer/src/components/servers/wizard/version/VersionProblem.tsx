/*
 * Turns a problem with the versions into a notice. The kind of the problem decides the text:
 * versions that contradict each other, a game version for which the server type has no program, or
 * a list that did not load. Only the last one offers buttons, as the others need a different
 * choice elsewhere.
 */
import type { ReactNode } from 'react';
import { SERVER_KINDS } from '#shared/rules/server-kinds';
import { choosingServerType } from '#shared/rules/wizard-config';
import type { ServerType } from '#shared/types/server-record';
import { failureText } from '../../../../lib/failure-text';
import { useTranslation } from '../../../../locales/useTranslation';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { Button } from '../../../ui/Button';
import { Notice } from '../../../ui/Notice';
import type { ListProblem } from './choose-defaults';
import { requestVersions } from './useVersionLists';

const MAX_NAMES = 5;

/**
 * Five names are listed in full. With six, the first five are followed by an ellipsis.
 */
const named = (names: readonly string[]) =>
  names.slice(0, MAX_NAMES).join(', ') + (names.length > MAX_NAMES ? '…' : '');

/** Why there is no version to choose, with a button to continue. */
export function VersionProblem({ problem }: { readonly problem: ListProblem }) {
  const { t } = useTranslation('setup');
  const { config, updateConfig } = useServerConfigStore();
  const { serverType, selectedMinecraftVersion: version = '' } = config;
  if (problem.kind === 'conflict') {
    const { version: mostWanted, isOfWorld, fitting, others } = problem;
    // If the version comes from the world, the title names it together with what does not fit it.
    // Otherwise the description sets the names that fit the most wanted version against those that
    // do not.
    if (isOfWorld) {
      const values = { version: mostWanted, others: named(others) };
      return (
        <Notice form="line" tone="error" title={t('setup.version.notForWorld', values)}>
          {t('setup.version.notForWorldDesc')}
        </Notice>
      );
    }
    return (
      <Notice form="line" tone="error" title={t('setup.version.noneFitsAll')}>
        {t('setup.version.noneFitsAllDesc', {
          version: mostWanted,
          fitting: named(fitting),
          others: named(others),
        })}
      </Notice>
    );
  }
  // The list did load, but the chosen version is not available for this type, so loading it again
  // would not help.
  if (problem.kind === 'missing') {
    const { label: kind } = SERVER_KINDS[serverType];
    return (
      <Notice form="line" tone="error" title={t('setup.version.notMadeFor', { kind, version })}>
        {t('setup.version.tryDifferentVersion')}
      </Notice>
    );
  }
  // Only the unanswered kind is left here, which is why the reason can be read. Servers with
  // plugins also get a button that switches to vanilla; other types can only try again.
  return (
    <UnansweredList serverType={serverType} version={version} reason={problem.reason}>
      {SERVER_KINDS[serverType].content === 'plugins' && (
        <Button size="small" variant="quiet" onClick={() => updateConfig(choosingServerType('vanilla'))}>
          {t('setup.version.switchToVanilla')}
        </Button>
      )}
    </UnansweredList>
  );
}

interface UnansweredListProps {
  readonly serverType: ServerType;
  readonly version: string;
  /**
   * Can be any thrown or recorded value; failureText turns it into words.
   */
  readonly reason: unknown;
  /** Other ways to continue. */
  readonly children?: ReactNode;
}

/** Why a list of versions could not be loaded, with a button to try again. */
export function UnansweredList({ serverType, version, reason, children }: UnansweredListProps) {
  const { t } = useTranslation('setup');
  // A vanilla server gets a fixed text instead of the reason. The retry asks for the same type and
  // version that the notice is about, and its result is not awaited here.
  return (
    <Notice
      form="line"
      tone="error"
      title={t('setup.version.failedLoadVersions')}
      action={
        <div className="flex gap-1">
          {children}
          <Button size="small" onClick={() => requestVersions(serverType, version)}>
            {t('setup.version.retry')}
          </Button>
        </div>
      }
    >
      {serverType === 'vanilla' ? t('setup.version.couldNotFetchMinecraftVersions') : failureText(reason)}
    </Notice>
  );
}
