/** Failures of creating, changing and deleting tunnels. Part of the table of all failures. */
export const TUNNEL_FAILURES = {
  tunnelsNeedVerifiedEmail:
    'Playit requires a verified email address to create more tunnels. Please verify your email on Playit.gg.',
  tunnelsNeedPremium: 'This feature or allocation requires Playit Premium.',
  tunnelLimitReached:
    'You have reached your Playit tunnel or port limit. Upgrade to Playit Premium or remove unused tunnels.',
  tunnelsAllUsed:
    'All tunnels of your Playit.gg account are in use. Delete one that you no longer need, or link another account.',
  tunnelAgentLimitReached:
    'Your Playit account has reached its agent limit. Please remove an existing agent on Playit.gg.',
  tunnelAgentDisabled:
    'This computer is switched off in your Playit account. Enable its agent on Playit.gg, or link it again.',
  tunnelAccountBanned:
    'Your Playit account has been suspended or banned. Ask the support of Playit.gg, or link another account.',
  tunnelConnectionBlocked:
    'This network or a firewall keeps the tunnels from connecting. Allow outgoing UDP connections, switch off your VPN, or use another network.',
  tunnelFlagged:
    'Playit.gg has objections to one of your tunnels and gives you no new ones. Look at your tunnels on Playit.gg.',
  tunnelStillMoving:
    'This tunnel is still moving to another region. Wait until it has arrived, then try again.',
  tunnelKeyRejected:
    'Your Playit agent key is no longer valid. The agent may have been deleted on Playit.gg.',
  tunnelNotFound: 'The requested tunnel was not found on Playit.',
  tunnelNameTooLong: 'The tunnel name is too long.',
  tunnelNameUnsupported: 'The tunnel name contains unsupported characters.',
  tunnelPortCountInvalid: 'Invalid port count requested.',
  tunnelPublicPortTaken: 'Public port is currently not available on Playit. Please try again shortly.',
  tunnelServiceUnsteady: 'Temporary connection issue with Playit. Reconnecting...',
  tunnelServiceSilent:
    'Playit.gg cannot be reached. Check your internet connection, or try again in a few minutes.',
  tunnelServiceFailed: 'Playit error: {{detail}}',
  tunnelServiceUnclear: 'An unexpected Playit error occurred.',
  tunnelAccountMissing:
    'This computer is not linked to Playit.gg. Link an account in the tunnel settings, then try again.',
  tunnelProgramMissing:
    'The program that connects this computer with Playit.gg is missing. Install VezorIvarive again. Looked for: {{tried}}',
  tunnelLinkCodesUnavailable: 'Link codes cannot be used here. Link your account in the browser instead.',
  tunnelLinkCodeRefused:
    'Playit.gg did not accept the link code ({{status}}). Create a new code there and try again.',
  tunnelClaimRejected: 'You refused the link on Playit.gg. Start it again to link this computer.',
  tunnelClaimForgotten:
    'The link was not accepted on Playit.gg in time. Start it again and accept it in the browser.',
  tunnelAgentMissing: 'No linked Playit agent',
  tunnelAccountUnread: 'Could not read Playit account',
  tunnelRoutingRefused: 'Playit routing update failed: {{detail}}',
  tunnelMoveNeedsPremium: 'Changing tunnel regions requires Playit Premium',
  tunnelNotForRegion: 'Tunnel not found or region is not supported for this tunnel type',
  tunnelAgentNotReady: 'The connection to Playit.gg is not ready yet. Try again in a moment.',
  tunnelRegionUnknown: 'Invalid Playit tunnel region',
  tunnelRegionsNeedPremium: 'Regional tunnels require Playit Premium',
  tunnelRegionNotForKind: 'This tunnel type is not supported in the selected region',
  tunnelRegionsUnverified: 'Could not verify Playit regional tunnel entitlement',
  tunnelPortInvalid: 'Invalid port number. Port must be between 1 and 65535.',
  tunnelNameMissing: 'Invalid name or tunnelId',
  tunnelRefusedForLimit: 'Playit tunnel limit reached ({{reason}})',
  tunnelWithoutAddress: 'Timed out waiting for tunnel allocation',
  tunnelChoiceGone: 'Selected tunnel not found in active tunnels list',
  tunnelBelongsToRunning: '{{server}} is running with this tunnel. Stop it first, or choose another tunnel.',
  hostWithoutTunnel:
    'Only players in your network can join: this server has no tunnel. Add one in the Tunnels tab.',
  serverTunnelGone:
    'A tunnel of this server no longer exists on Playit.gg, so players outside your network may not be able to join. Add a new one in the Tunnels tab.',
  bedrockNeedsForwarding:
    'Players outside your network join with the address {{address}} and port {{port}}, once your router forwards TCP {{port}} and UDP {{ports}} to this computer ({{computer}}).',
  bedrockNeedsFirewall:
    'Players outside your network join with the address {{address}} and port {{port}}. If they cannot, open TCP {{port}} and UDP {{ports}} in the firewall of this computer.',
  bedrockAddressShared:
    'Players outside your network cannot join: your router has no public address of its own. Ask your internet provider for one, or create a Java server with Geyser.',
  bedrockAddressChanged:
    'Your public address has changed to {{address}}. Restart the server, so that players outside your network can join with the new address.',
  bedrockAddressUnknown:
    'Players outside your network cannot join: the public address of this computer is unknown. Check your internet connection, then restart the server.',
  tunnelPortIsAutomatic:
    'This tunnel always leads to the port on which Geyser or the voice chat of its server listens.',
  tunnelAccountChanged: 'Your Playit.gg account has changed since then. Try again to create the tunnel.',
  tunnelsUnfinished: 'VezorIvarive was closed before this server had its tunnels. Try again to create them.',
  bedrockNeedsRestart:
    'Bedrock players outside your network cannot join until the server has restarted, because its tunnel is new.',
  bedrockTunnelGone:
    'Bedrock players cannot join until the server has restarted, because Geyser still waits for them at its former tunnel.',
  voiceChatTunnelGone:
    'Players cannot talk to each other until the server has restarted, because the voice chat still uses its former tunnel.',
  voiceChatNeedsRestart:
    'Players outside your network cannot talk to each other until the server has restarted, because the address of the voice chat is new.',
  tunnelNotForBedrockServer:
    "Today's Bedrock games cannot reach a Bedrock server through a tunnel. Open its ports in your router, or create a Java server with Geyser.",
} as const;
