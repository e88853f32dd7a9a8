/*
 * Two views of the state from `useGeyserConfigHealth`: a warning with a repair button, and a card
 * with the switch for automatic management. Neither runs the hook; both get its result as a prop,
 * so they can share one check and one busy state. Both repair buttons go through the hook, while
 * the switch saves to the server record.
 */
import type { ServerRecord } from '#shared/types/server-record';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Card } from '../../ui/Card';
import { FieldContext } from '../../ui/field-context';
import { Notice } from '../../ui/Notice';
import { Switch } from '../../ui/Switch';
import {
  formatGeyserConfigIssuesSummary,
  setManageGeyserConfig,
  type useGeyserConfigHealth,
} from './useGeyserConfigHealth';

const SWITCH = 'auto-manage-geyser-config';
/**
 * Ties the switch to the label and the description in the panel, which build their ids from the
 * same constant. The ids are fixed, so two of these panels on one page would clash.
 */
const WIRING = {
  id: SWITCH,
  'aria-labelledby': `${SWITCH}-label`,
  'aria-describedby': `${SWITCH}-description`,
};

interface Props {
  /**
   * Derived from the hook, so a change to what it returns reaches these views as a type error or
   * not at all.
   */
  readonly geyser: ReturnType<typeof useGeyserConfigHealth>;
}

/** Explains why Bedrock players cannot join, and offers to fix Geyser's settings. */
export function GeyserConfigBanner({ geyser }: Props) {
  const { t } = useTranslation('dashboard');
  const { issues, isRepatching, repatchConfig } = geyser;
  // Undefined stands for no problem as well as no result yet, so no warning flashes up during the
  // first check.
  if (!issues) return null;
  return (
    <Notice
      tone="warning"
      title={t('geyserConfig.banner.title')}
      action={
        <Button loading={isRepatching} onClick={repatchConfig}>
          {t(isRepatching ? 'geyserConfig.actions.patching' : 'geyserConfig.actions.resolveAndRepatch')}
        </Button>
      }
    >
      {t('geyserConfig.banner.description', { issues: formatGeyserConfigIssuesSummary(issues) })}
    </Notice>
  );
}

/** The option that keeps Geyser's settings in line with the tunnels. */
export function GeyserConfigPanel({ geyser, server }: Props & { readonly server: ServerRecord }) {
  const { t } = useTranslation('dashboard');
  // The switch has no state of its own. It shows what the server record says, so a new choice
  // becomes visible once the record has changed.
  const { isRepatching, repatchConfig, manageGeyserConfig } = geyser;
  return (
    <Card className="flex flex-wrap items-center gap-x-6 gap-y-2 px-4 py-3">
      <div className="flex-1 basis-96">
        <label id={`${SWITCH}-label`} htmlFor={SWITCH} className="font-medium">
          {t('geyserConfig.autoManage.label')}
        </label>
        <p id={`${SWITCH}-description`} className="text-xs text-muted">
          {t('geyserConfig.autoManage.description')}
        </p>
      </div>
      {/* Wraps below the text when both do not fit. */}
      <div className="ml-auto flex items-center gap-4">
        <Button variant="quiet" loading={isRepatching} onClick={repatchConfig}>
          {t(isRepatching ? 'geyserConfig.actions.repatching' : 'geyserConfig.actions.repatchConfig')}
        </Button>
        <FieldContext value={WIRING}>
          <Switch
            checked={manageGeyserConfig}
            onCheckedChange={(isManaged) => void setManageGeyserConfig(server.id, isManaged)}
          />
        </FieldContext>
      </div>
    </Card>
  );
}
