/*
 * Merges the public tunnel addresses, the LAN address and the LAN address for Bedrock into one
 * ordered list. The first entry is shown in a compact box, and a popover anchored to that box
 * shows the whole list. With an empty list, a short text takes the place of the box. The list is
 * derived anew on each render, so the open state of the popover is the one thing stored here.
 */
import { ChevronDown, ChevronUp } from 'lucide-react';
import { Popover } from 'radix-ui';
import { useState } from 'react';
import type { ServerRecord } from '#shared/types/server-record';
import { useLiveStatus } from '../../../hooks/server-hooks';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { CopyableAddress } from '../../ui/CopyableAddress';
import { Tooltip } from '../../ui/Tooltip';
import { useBedrockLanAddress, usePublicJoinAddresses } from './join-addresses';
import { NoNetwork } from './NoNetwork';
import { PublicStatusIndicator } from './PublicStatusIndicator';
import { useLanAddress } from './useLanAddress';

/** When the header is too narrow, this box shrinks before everything else in it. */
const BOX =
  'flex h-8 min-w-40 shrink-[99999] items-center gap-1.5 rounded-lg border border-line-strong bg-card pr-1 pl-2';

/** The addresses for players: the first one, and a button that lists all of them. */
export function JoinAddresses({ server }: { readonly server: ServerRecord }) {
  const { t } = useTranslation('dashboard');
  const isOnline = useLiveStatus(server.id, ({ status }) => status) === 'online';
  const lan = useLanAddress(server);
  const [isOpen, setIsOpen] = useState(false);
  const publicOnes = usePublicJoinAddresses(server);
  const bedrockLan = useBedrockLanAddress(server);
  // The order decides what the header shows: with a Java tunnel and a network, the list is Java,
  // LAN, so the box shows the Java address and the button reads +1. The labels must differ from
  // each other, because they are the React keys in the popover. An address that works only on this
  // computer is left out, since it is of no use to other players.
  const addresses = [
    ...publicOnes,
    ...(lan && !lan.isOnlyHere
      ? [{ label: 'LAN', host: lan.text, port: undefined, tunnelId: undefined }]
      : []),
    ...(lan && bedrockLan ? [{ label: 'LAN Bedrock', ...bedrockLan, tunnelId: undefined }] : []),
  ];
  const [first] = addresses;
  // If the LAN address is known although the list is empty, it must be one that works only on this
  // computer; otherwise it would have been an entry. Without it, the port or the network is not
  // known yet.
  if (!first) {
    if (lan) return <NoNetwork address={lan.text} className="shrink-0 px-2.5 text-xs text-muted" />;
    return <p className="shrink-0 px-2.5 text-xs text-muted italic">{t('serverHeader.noAddresses')}</p>;
  }
  // Used both as the tooltip and as the accessible name, because the button itself shows just a
  // number and an arrow.
  const toggleText = t(isOpen ? 'serverHeader.hideAddresses' : 'serverHeader.showAllAddresses');
  return (
    <Popover.Root open={isOpen} onOpenChange={setIsOpen}>
      <Popover.Anchor className={BOX}>
        {isOnline && first.label === 'Java' && first.tunnelId && (
          <PublicStatusIndicator serverId={server.id} tunnelId={first.tunnelId} />
        )}
        <CopyableAddress
          label={first.label}
          labelClass="max-[64rem]:hidden"
          address={first.host}
          port={first.port}
        />
        {addresses.length > 1 && (
          <>
            <span aria-hidden className="h-4 border-l border-line-strong" />
            <Tooltip text={toggleText} side="bottom">
              <Popover.Trigger asChild aria-label={toggleText}>
                <Button variant="quiet" size="small" className="h-6 px-1.5">
                  +{addresses.length - 1}
                  {isOpen ? <ChevronUp aria-hidden /> : <ChevronDown aria-hidden />}
                </Button>
              </Popover.Trigger>
            </Tooltip>
          </>
        )}
      </Popover.Anchor>
      <Popover.Portal>
        <Popover.Content
          aria-label={t('serverHeader.showAllAddresses')}
          align="end"
          sideOffset={8}
          collisionPadding={8}
          className="z-30 flex min-w-(--radix-popper-anchor-width) animate-appear flex-col gap-1 rounded-xl border border-line-strong bg-card p-2.5 shadow-card outline-none data-[state=closed]:animate-vanish"
        >
          {addresses.map(({ label, host, port }) => (
            <CopyableAddress key={label} label={label} labelClass="w-20" address={host} port={port} />
          ))}
        </Popover.Content>
      </Popover.Portal>
    </Popover.Root>
  );
}
