import { isNetherNetAddress } from '#shared/rules/tunnel-kinds';
import { CopyableAddress } from '../../ui/CopyableAddress';

interface Props {
  readonly address: string;
  readonly className?: string;
}

/** The address of somebody else's server. One that only Bedrock players can use says so. */
export const CloudAddress = ({ address, className }: Props) => (
  <CopyableAddress
    address={address}
    label={isNetherNetAddress(address) ? 'Bedrock' : undefined}
    className={className}
  />
);
