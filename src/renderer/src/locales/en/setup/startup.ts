export const startup = {
  serverStartup: {
    hideConsole: 'Hide Console',
    showConsole: 'Show Console',
    consoleTitle: 'Server Console',
    scrollToBottom: 'Scroll to bottom',
    waitingForOutput: 'Waiting for server output...',
    errorPrefix: 'ERROR: {{text}}',
    stepProgress: '... (Step {{current}}/{{total}})',
    title: 'Setting Up Your Server',
    preparingFiles: 'Preparing server files...',
    createdWithoutTunnelTitle: 'Server Created Without a Tunnel',
    continueToDashboard: 'Continue to Dashboard',
    error: {
      jarDownloadFailedTitle: 'JAR Download Failed',
      tunnelAllocationFailedTitle: 'Tunnel Allocation Failed',
      setupFailedTitle: 'Server setup failed',
      launchFailedTitle: 'Server launch failed',
      jarDownloadFailedDesc:
        'Failed to download the server JAR file. This could be due to network issues or server unavailability.',
      tunnelAllocationFailedDesc:
        'Failed to provision a Playit.gg tunnel. You can retry the tunnel allocation or continue without a tunnel.',
      generalDesc:
        'We encountered an issue while setting up your server. You can try again or check the console output.',
      retryDownload: 'Retry Download',
      tryAgain: 'Try Again',
      otherCausesDetected: 'Other possible causes detected:',
    },
    continueWithoutTunnel: 'Continue without tunnel',
    tunnelWarningTitle: 'Continue Without Tunnel?',
    tunnelWarningDesc:
      'Continuing without a tunnel means that no one outside your local network will be able to join unless you configure port forwarding on your router or create a tunnel later in the tunnel manager.',
    retryTunnel: 'Retry Tunnel',
    continue: 'Continue',
    stages: {
      'Preparing server files': 'Preparing server files',
      'Starting Minecraft server': 'Starting Minecraft server',
      'Downloading Java': 'Downloading Java',
      'Extracting Java': 'Extracting Java',
      'Starting server preparation': 'Starting server preparation',
      'Creating directories': 'Creating directories',
      'Downloading server': 'Downloading server',
      'Preparation complete': 'Preparation complete',
      'Starting server': 'Starting server',
      'Preparing spawn area': 'Preparing spawn area',
      'Minecraft server is ready': 'Minecraft server is ready',
    },
    causes: {
      download_error: {
        title: 'Download failed',
        description:
          'A required file failed to download or arrived incomplete. Check your internet connection and try again.',
      },
      disk_full: {
        title: 'Disk is full',
        description:
          'There is not enough free space on the drive to set up this server. Free up some space and try again.',
      },
      java_not_found: {
        title: 'Java not found',
        description:
          'Java could not be found at the configured path. Make sure Java is installed, then check the Java path in server settings.',
      },
      java_version_mismatch: {
        title: 'Wrong Java version',
        description:
          'The installed Java version may not be compatible with this Minecraft version or mod loader. Check the Java version in server settings.',
      },
      port_conflict: {
        title: 'Port already in use',
        description:
          'Another application appears to be using the port this server needs. Try changing the server port in settings or closing the conflicting application.',
      },
      out_of_memory: {
        title: 'Not enough memory',
        description:
          'The server may have run out of memory, or more RAM was allocated than this machine can provide. Try reducing the RAM allocation in server settings.',
      },
      permission_denied: {
        title: 'Permission denied',
        description:
          'Setup was blocked from creating or modifying a file. This is usually folder permissions or antivirus software — try choosing a different server folder, or run the app as administrator.',
      },
      resource_busy: {
        title: 'File is in use',
        description:
          'A file needed for setup is locked by another process — often antivirus software or a server that is still running. Close other applications and try again.',
      },
      missing_file: {
        title: 'Missing file',
        description:
          'A file needed for setup could not be found. A download may have been incomplete — try running setup again.',
      },
      mc_server_error: {
        title: 'Server service error',
        description:
          'The server management service hit an internal error during setup. This is often antivirus software blocking a file operation, or another process holding a server file open. Try excluding the server folder from antivirus scans, then try again.',
      },
      process_terminated: {
        title: 'Setup was interrupted',
        description:
          'The setup process ended before it finished. This can happen if the app was closed during setup, or if a download connection dropped. Try running setup again.',
      },
      version_not_found: {
        title: 'Minecraft version not available',
        description:
          'The selected Minecraft version could not be found for this server type. It may not be released yet or may not be supported by this loader — try selecting a different version.',
      },
      timeout: {
        title: 'Startup timed out',
        description:
          'The server took too long to start. This can happen on slower machines or with large modpacks — try starting the server again.',
      },
    },
    fallbackErrorTitle: 'An error occurred',
    fallbackErrorDesc:
      'We encountered an error while setting up your server. You can try again or contact support if the problem persists.',
  },
  serverAddress: {
    copiedToast: 'Copied!',
    javaEdition: 'Java Edition',
    serverAddress: 'Server Address',
    javaCopiedDesc: 'Java server address copied to clipboard',
    copy: 'Copy',
    javaJoinInstruction:
      'Anyone on Java Edition can paste this address into the Multiplayer, Add Server tab on Minecraft to join.',
    bedrockEdition: 'Bedrock Edition',
    ipAddress: 'IP Address',
    bedrockIpCopiedDesc: 'Bedrock IP address copied to clipboard',
    port: 'Port',
    bedrockPortCopiedDesc: 'Bedrock port copied to clipboard',
    bedrockJoinInstruction:
      "Bedrock Edition players can connect using the IP address and port above in their game's Add Server menu.",
    noAddressTitle: 'No Server Address Available',
    noAddressDesc: 'No server address could be found. Please check your server status or try again later.',
    continueToDashboard: 'Continue to Dashboard',
  },
  tunnelLimit: {
    title: 'Tunnel Limit Reached',
    desc: 'You have reached the maximum number of tunnels. You can either link to an existing tunnel or start the server without a tunnel.',
    descGeyser:
      'You have reached the maximum number of tunnels. Select existing tunnels to reuse or start the server without tunnels.',
    startWithoutTunnel: 'Start without a tunnel',
    startWithoutTunnelDesc: 'To use the server assign a tunnel later in the Tunnels Tab.',
    javaTunnels: 'Java Tunnels',
    bedrockTunnels: 'Bedrock Tunnels',
    selectJavaTunnel: 'Select one Java tunnel to reuse',
    selectJavaTunnelBedrockAuto:
      'Select one Java tunnel to reuse (Bedrock tunnel will be created automatically)',
    selectBedrockTunnel: 'Select one Bedrock tunnel to reuse',
    selectBedrockTunnelJavaAuto:
      'Select one Bedrock tunnel to reuse (Java tunnel will be created automatically)',
    noAvailableJavaTunnels: 'No available Java tunnels.',
    noAvailableBedrockTunnels: 'No available Bedrock tunnels.',
    noAvailableTunnels: 'No available tunnels.',
    columnType: 'Type',
    columnLinkedServer: 'Linked Server',
    columnAddress: 'Address',
    columnPort: 'Port',
    columnStatus: 'Status',
    typeNetherNet: 'NetherNet',
    typeRawUdp: 'Raw UDP',
    typeVoice: 'Voice',
    typeJava: 'Java (TCP)',
    noServerLinked: 'No server linked',
    inUse: '(In Use)',
    pending: 'Pending...',
    enabled: 'Enabled',
    disabled: 'Disabled',
    useSelectedTunnel: 'Use Selected Tunnel',
    useSelectedTunnels: 'Use Selected Tunnels',
    startWithoutTunnelShort: 'Start Without Tunnel',
    confirmTitle: 'Confirm Tunnel Change',
    confirmInUse: 'The tunnel you selected is currently in use by {{name}}.',
    confirmMove: 'Are you sure you want to move the tunnel from the active server?',
    confirm: 'Confirm',
    failedToUseTunnel: 'Failed to use tunnel',
    anotherServer: 'Another server',
  },
} as const;
