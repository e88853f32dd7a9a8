/*
 * Draws the row that adds Geyser to the new server. It keeps no state: the switch shows isWanted,
 * and a click only calls change, so it moves once the parent passes the new value back.
 */
import { Smartphone } from 'lucide-react';
import type { TextKey } from '../../../../locales/keys';
import { useTranslation } from '../../../../locales/useTranslation';
import { Badge } from '../../../ui/Badge';
import { Switch } from '../../../ui/Switch';

/**
 * GameVersionChoice fills these from useGeyser, and renders the switch only if there is a label.
 */
interface Props {
  /** The text with the name of the server type. */
  readonly label: TextKey<'setup'>;
  readonly isWanted: boolean;
  /**
   * Locks the switch while true, so change cannot be called by a click in that time.
   */
  readonly isBusy: boolean;
  readonly change: (isOn: boolean) => void;
}

/** Whether Bedrock players can join the new server. */
export function GeyserSwitch({ label, isWanted, isBusy, change }: Props) {
  // The label is a key, not a finished text, so it is translated first and then inserted into the
  // description.
  const { t } = useTranslation('setup');
  return (
    <div>
      <div className="flex items-center gap-2">
        <Smartphone className="size-4 shrink-0 text-muted" aria-hidden />
        <span className="truncate font-medium">{t('setup.version.geyserConfigTitle')}</span>
        <Badge truncates>{t('setup.version.bedrockSupport')}</Badge>
        <span className="ml-auto shrink-0 font-medium">{t('setup.version.addGeyser')}</span>
        <Switch
          label={t('setup.version.toggleGeyserAria')}
          checked={isWanted}
          disabled={isBusy}
          onCheckedChange={change}
        />
      </div>
      <p className="mt-0.5 text-xs text-muted [@media(max-height:700px)]:hidden">
        {t('setup.version.geyserInstallsDesc', { serverKindLabel: t(label) })}
      </p>
    </div>
  );
}
