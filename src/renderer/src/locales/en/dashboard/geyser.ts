export const geyser = {
  geyserConfig: {
    issues: {
      configMissing: 'missing Geyser config.yml',
      wrongMode: 'wrong signaling/transport mode (expected NetherNet + NXS)',
      missingToken: 'missing or mismatched Playit NetherNet token',
      wrongAdvertiseAddress: 'advertise-addresses that bypass the tunnel',
      wrongProviderState: 'conflicting NetherNet provider-state directory',
    },
    toasts: {
      patchFailedTitle: 'Failed to patch Geyser configuration',
      unknownError: 'Unknown error',
      patchSuccessTitle: 'Geyser configuration patched',
      patchSuccessRestartDesc:
        'Restart your server for the updated NetherNet signaling settings to take effect.',
      patchSuccessUpToDateDesc: 'The NetherNet signaling and token are now up to date.',
      autoManageEnabledTitle: 'Auto-manage Geyser config enabled',
      autoManageDisabledTitle: 'Auto-manage Geyser config disabled',
      autoManageEnabledDesc: 'VezorIvarive will keep Geyser Playit/NetherNet settings synced automatically.',
      autoManageDisabledDesc: 'Your custom Geyser config.yml edits will not be overwritten on server start.',
    },
    banner: {
      title: 'Geyser NetherNet signaling configuration needs attention',
      description:
        "Detected {{issues}} in Geyser's config.yml. Bedrock players may not be able to connect until resolved.",
    },
    autoManage: {
      label: 'Auto-manage Geyser config',
      description:
        "Automatically keep Geyser's Playit NetherNet token, signaling mode, and ports synced on start. Disable if you use a custom config.yml.",
    },
    actions: {
      patching: 'Patching...',
      resolveAndRepatch: 'Resolve & Re-patch',
      repatching: 'Re-patching...',
      repatchConfig: 'Re-patch Geyser Config',
    },
    logsWarning: {
      badge: '[Geyser Signaling Warning]',
      detected: "Detected {{issues}} in Geyser's config.yml.",
    },
    modal: {
      title: 'Update Geyser & NetherNet Configuration',
      outdatedFallback: 'outdated Playit NetherNet signaling settings',
      detectedDesc: "We detected that this crossplay server's Geyser configuration has {{issues}}.",
      confirmDesc:
        'Would you like to automatically patch config.yml with your Playit NetherNet token and signaling mode (nxs) now?',
      skip: 'Skip (Keep Current Config)',
      patchNow: 'Patch Geyser Config Now',
    },
  },
} as const;
