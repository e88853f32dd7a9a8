/**
 * Problems found in a server's log, and what to do about them. `otherwise` is shown where the suggested tab
 * is missing.
 */
export const logAdvice = {
  logAdvice: {
    'paper-outdated-build': {
      title: 'Paper Update Available',
      description:
        'Your Paper server is running an older build or Minecraft release. Updating ensures bug fixes, security patches, and performance improvements.',
      solution:
        'Click the button above to update Paper to the latest build, or update your Minecraft version in Server Settings > Server Version.',
      otherwise:
        'Stop the server, download the latest build for your Minecraft version from papermc.io, and put it into the server files as server.jar.',
    },
    'port-already-in-use': {
      title: 'Server Port Already in Use',
      description:
        'Another application or an existing Minecraft server instance is currently bound to the server port.',
      solution:
        'Start the server again: it takes a free port then. To keep its port, stop the other program first.',
    },
    'wrong-server-ip': {
      title: 'Server Address Not on This Computer',
      description:
        'The address in "server-ip" belongs to no network of this computer, so the server cannot open its port.',
      solution: 'Clear "server-ip" among the properties in the Settings tab, and start the server again.',
      otherwise:
        'Clear "server-ip=" in the file server.properties among the server files, and start the server again.',
    },
    'java-version-mismatch': {
      title: 'Incompatible Java Runtime Version',
      description: 'The server, or one of its mods or plugins, does not run with the selected Java version.',
      solution:
        'Change the Java installation in Server Settings > Startup & JVM to match the required version.',
      otherwise:
        'Find out which mod or plugin the log names, and replace it in the server files by a build for your Minecraft version.',
    },
    'out-of-memory': {
      title: 'Out of Memory (OOM)',
      description:
        'The Minecraft server ran out of allocated heap memory and crashed or became unresponsive.',
      solution: 'Allocate more RAM to the server in Server Settings > RAM Allocation.',
      otherwise:
        'Lower view-distance in server.properties among the server files, or run fewer mods and plugins.',
    },
    'eula-not-accepted': {
      title: 'Minecraft EULA Not Accepted',
      description:
        'The server stopped because the Mojang End User License Agreement (EULA) has not been agreed to.',
      solution: 'Accept the EULA in Server Settings or edit eula.txt to eula=true.',
      otherwise:
        'Read the agreement that eula.txt in the server files names. If you agree, write eula=true there.',
    },
    'duplicate-mods': {
      title: 'Duplicate Mods Detected',
      description:
        'Multiple versions of the same mod were found in the mods directory, causing an initialization conflict.',
      solution: 'Open the Mods tab and remove the duplicate or older mod versions.',
      otherwise: 'Delete the duplicate or older versions from the mods folder among the server files.',
    },
    'missing-dependency': {
      title: 'Missing Mod or Plugin Dependency',
      description:
        'One or more mods or plugins cannot load because a required dependency library is missing.',
      solution:
        'Install the missing mod or library dependency listed in the error from the Mods/Plugins catalog.',
      otherwise:
        'Download what the error names, and put it into the mods or plugins folder among the server files.',
    },
    'mixin-error': {
      title: 'Mod Mixin Injection Failure',
      description:
        'A mod failed to inject its mixins into Minecraft game classes. This typically indicates a mod designed for a different Minecraft version.',
      solution:
        'Verify that all installed mods match the exact Minecraft version and loader running on the server.',
    },
    'chunk-or-entity-error': {
      title: 'Chunk or Block Entity Issue',
      description: 'Minecraft reported a problem loading or ticking a block entity or world chunk.',
      solution:
        'If the server crashes repeatedly in the same area, restore a recent backup from the Backups tab.',
      otherwise:
        'If the server crashes repeatedly in the same area, replace the world in the server files by an earlier copy.',
    },
    'mojang-auth-offline': {
      title: 'Mojang Authentication Servers Unreachable',
      description:
        'The server could not contact Mojang servers to verify player accounts. Players may be unable to join.',
      solution: 'Verify internet access or wait for Mojang authentication services to recover.',
    },
    'fatal-crash-report': {
      title: 'Server Crash Report',
      description:
        'The Minecraft server stopped abruptly due to an unhandled fatal exception in the server tick loop or JVM runtime.',
      solution:
        'Check the stack trace and suspected class/mod in the crash report. If mod-related, disable or update the offending mod.',
    },
    actions: {
      updatePaper: 'Update Paper Build',
      jvmSettings: 'Open JVM Settings',
      memory: 'Adjust RAM Allocation',
      openSettings: 'Open Settings',
      manageMods: 'Manage Mods',
      viewMods: 'View Mods',
      openFiles: 'Open Server Files',
      openCrashReport: 'Open Crash Report',
    },
  },
};
