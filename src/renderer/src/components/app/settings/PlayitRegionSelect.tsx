/*
 * Offers the regions for new tunnels as a select whose value belongs to the parent. The list of
 * names is a separate hook, because the agent settings use it too and filter it for their own
 * select.
 */
import { getTunnelPingTargetId } from '#shared/rules/playit-ping';
import { PLAYIT_CREATION_REGIONS, type PlayitCreationRegion } from '#shared/rules/tunnel-regions';
import { useTranslation } from '../../../locales/useTranslation';
import { Select } from '../../ui/Select';

interface Props {
  readonly value: PlayitCreationRegion;
  readonly onChange: (region: PlayitCreationRegion) => void;
  readonly disabled?: boolean;
}

/** The names of the regions, in the order of their table. */
export function useRegionNames(): readonly {
  readonly value: PlayitCreationRegion;
  readonly label: string;
}[] {
  const { t } = useTranslation('common');
  // Several steps lead to a name: the region gives a ping target id, and that id completes the
  // text key. A new region therefore needs a text under its target id.
  return PLAYIT_CREATION_REGIONS.map((value) => ({
    value,
    label: t(`playitPing.regions.${getTunnelPingTargetId(value)}`),
  }));
}

export function PlayitRegionSelect({ value, onChange, disabled }: Props) {
  return (
    <Select
      value={value}
      onValueChange={onChange}
      options={useRegionNames()}
      disabled={disabled}
      className="w-48! shrink-0"
    />
  );
}
