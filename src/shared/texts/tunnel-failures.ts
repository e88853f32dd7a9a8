/** Why a tunnel could not be had, changed or taken away. Part of the table of all failures. */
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
  tunnelAccountBanned: 'Your Playit account has been suspended or banned.',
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
  serverTunnelGone:
    'A tunnel of this server no longer exists on Playit.gg, so players outside your network may not be able to join. Add a new one in the Tunnels tab.',
  tunnelNotForBedrockServer:
    "Today's Bedrock games cannot reach a Bedrock server through a tunnel. Open its ports in your router, or create a Java server with Geyser.",
} as const;
