/*
 * Lists the addresses under which a finished server can be reached, then offers the way to its
 * dashboard. Public addresses come first and depend on the tunnel agent: if it has failed, a
 * warning replaces them. The addresses for the local network follow from the port and the server
 * record, and are shown independently of the agent. The rows share one small component for the
 * copyable address and its hint.
 */
import type { ReactNode } from 'react';
import type { ServerRecord } from '#shared/types/server-record';
import { useHostTexts } from '../../../locales/useHostTexts';
import { useTranslation } from '../../../locales/useTranslation';
import { useTunnelsStore } from '../../../stores/useTunnelsStore';
import { useBedrockLanAddress, usePublicJoinAddresses } from '../../network/reachability/join-addresses';
import { NoNetwork } from '../../network/reachability/NoNetwork';
import { useLanAddressOf } from '../../network/reachability/useLanAddress';
import { Button } from '../../ui/Button';
import { CopyableAddress } from '../../ui/CopyableAddress';
import { Notice } from '../../ui/Notice';

/**
 * The keys are the labels of the public addresses, so the label of an address selects its hint. A
 * new label needs an entry here.
 */
const HINTS = {
  Java: 'serverAddress.javaJoinInstruction',
  Bedrock: 'serverAddress.bedrockJoinInstruction',
} as const;

/**
 * Only the fields used for the addresses are required, because the caller may have nothing but the
 * id while the server record is not loaded. It then passes an object with the id alone, so the
 * other fields picked here have to stay optional in the record.
 */
interface Props {
  readonly server: Pick<
    ServerRecord,
    'id' | 'serverType' | 'tunnels' | 'bedrockPort' | 'required_mods' | 'selectedPlugins'
  >;
  readonly port: number | undefined;
  readonly onComplete: () => void;
}

/** The addresses of the finished server, and the button that opens its dashboard. */
export function ServerAddress({ server, port, onComplete }: Props) {
  const { t } = useTranslation(['setup', 'dashboard']);
  const { failureText } = useHostTexts();
  // Three results are possible: no address shows nothing, one that works only on this computer
  // shows the network hint, and any other becomes a LAN row.
  const lan = useLanAddressOf(port);
  const bedrockLan = useBedrockLanAddress(server);
  const publicOnes = usePublicJoinAddresses(server);
  // One failure switches between two views. With public addresses and a failed agent, the warning
  // appears and the addresses disappear; without public addresses there is nothing to warn about.
  const agentFailure = useTunnelsStore(({ meta }) => meta.agentFailure);
  return (
    <section className="flex animate-appear flex-col gap-4 border-t p-5">
      <h2 className="text-base font-semibold">{t('stages:minecraftReady')}</h2>
      {/* Tunnels do not work without their agent. */}
      {publicOnes.length > 0 && agentFailure && (
        <Notice tone="warning" title={t('serverStartup.onlyInYourNetwork')}>
          {failureText(agentFailure)}
        </Notice>
      )}
      {!agentFailure &&
        publicOnes.map((address) => (
          <Address key={address.label} {...address}>
            {t(HINTS[address.label])}
          </Address>
        ))}
      {lan?.isOnlyHere && (
        <div className="flex flex-col gap-1">
          <NoNetwork address={lan.text} />
          <p className="text-muted">{t('serverHeader.noNetworkDesc')}</p>
        </div>
      )}
      {lan && !lan.isOnlyHere && <Address label="LAN" host={lan.text} />}
      {bedrockLan && (
        <Address label="LAN Bedrock" {...bedrockLan}>
          {t(HINTS.Bedrock)}
        </Address>
      )}
      <Button variant="main" size="large" className="w-full" onClick={onComplete}>
        {t('serverStartup.continueToDashboard')}
      </Button>
    </section>
  );
}

interface AddressProps {
  readonly label: string;
  readonly host: string;
  /**
   * The LAN row leaves this out and passes its whole text as the host.
   */
  readonly port?: number;
  /** How players join with this address. */
  readonly children?: ReactNode;
}

/**
 * Defined after its use above, which works because ServerAddress is only rendered once the whole
 * module has been evaluated.
 */
const Address = ({ label, host, port, children }: AddressProps) => (
  <div className="flex flex-col gap-0.5">
    <CopyableAddress label={label} labelClass="w-20" address={host} port={port} className="text-sm" />
    {children && <p className="text-xs text-muted">{children}</p>}
  </div>
);
