import { isNetherNetAddress } from '#shared/rules/tunnel-kinds';
import { CopyableAddress } from '../../ui/CopyableAddress';

interface Props {
  readonly address: string;
  readonly className?: string;
}

/** The address of another user's server. An address for Bedrock players only is marked. */
export const CloudAddress = ({ address, className }: Props) => (
  <CopyableAddress
    address={address}
    label={isNetherNetAddress(address) ? 'Bedrock' : undefined}
    className={className}
  />
);
