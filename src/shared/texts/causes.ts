/**
 * Causes of a new server's failure, found in its console and in the failure itself. Translations are in the window's
 * `causes` texts; the build fails when one is missing.
 */
export const CAUSES = {
  /** Failures during the preparation of the files. */
  preparation: {
    curseforge_browser_required: {
      title: 'CurseForge download not completed',
      description:
        'This mod or modpack must be downloaded through CurseForge directly because its author disabled API downloads. A CurseForge window should have opened — complete the download there, then try again.',
    },
    curseforge_no_download_url: {
      title: 'Mod unavailable for download',
      description:
        'CurseForge did not return a working download for this file, and the browser download did not complete. The file may have been removed or restricted — try a different version of the mod, or install it from the CurseForge page in the app.',
    },
    mc_server_error: {
      title: 'Server service error',
      description:
        'The server management service hit an internal error during setup. This is often antivirus software blocking a file operation, or another process holding a server file open. Try excluding the server folder from antivirus scans, then try again.',
    },
    installer_failed: {
      title: 'Mod loader installation failed',
      description:
        'The Forge, Fabric, or NeoForge installer exited with an error. This is usually a corrupted download or an incompatible Java version — check the console output below for the installer’s own error message.',
    },
    tunnel_creation_failed: {
      title: 'Tunnel creation failed',
      description:
        'A network tunnel could not be created for your server. This is often temporary — check your internet connection and try again. If it keeps happening, try signing out and back in to refresh your tunnel account.',
    },
    process_terminated: {
      title: 'Setup was interrupted',
      description:
        'The setup process ended before it finished. This can happen if the app was closed during setup, or if a download connection dropped. Try running setup again.',
    },
    world_not_found: {
      title: 'World not found',
      description:
        'The world folder you selected could not be found or is not a valid world. Make sure the folder still exists and contains a level.dat file, then try again.',
    },
    world_in_use: {
      title: 'World is in use',
      description:
        'The world you are importing appears to be locked by another process. Close Minecraft and any other server using that world, then try again.',
    },
    disk_full: {
      title: 'Disk is full',
      description:
        'There is not enough free space on the drive to set up this server. Free up some space and try again.',
    },
    resource_busy: {
      title: 'File is in use',
      description:
        'A file needed for setup is locked by another process — often antivirus software or a server that is still running. Close other applications and try again.',
    },
    version_not_found: {
      title: 'Minecraft version not available',
      description:
        'The selected Minecraft version could not be found for this server type. It may not be released yet or may not be supported by this loader — try selecting a different version.',
    },
    server_already_running: {
      title: 'Server is already running',
      description: 'Setup cannot continue while the server is running. Stop the server, then try again.',
    },
    permission_denied: {
      title: 'Permission denied',
      description:
        'Setup was blocked from creating or modifying a file. This is usually folder permissions or antivirus software — try choosing a different server folder, or run the app as administrator.',
    },
    missing_file: {
      title: 'Missing file',
      description:
        'A file needed for setup could not be found. A download may have been incomplete — try running setup again.',
    },
    download_error: {
      title: 'Download failed',
      description:
        'A required file failed to download or arrived incomplete. Check your internet connection and try again.',
    },
    java_not_found: {
      title: 'Java not found',
      description:
        'Java could not be found at the chosen path. Choose another Java for this server, then try again.',
    },
    java_version_mismatch: {
      title: 'Wrong Java version',
      description:
        'The chosen Java may not be compatible with this Minecraft version or mod loader. Choose another Java, then try again.',
    },
    unknown: {
      title: 'Setup failed',
      description: "We couldn't determine why setup failed. Check the console output below for more details.",
    },
  },
  /** Failures during the start of the game. */
  start: {
    port_conflict: {
      title: 'Port already in use',
      description:
        'Another application appears to be using the port this server needs. Close the conflicting application, then try again.',
    },
    wrong_server_ip: {
      title: 'Address not on this computer',
      description:
        'The address in "server-ip" belongs to no network of this computer. It comes from the modpack: choose another version of it, then try again.',
    },
    java_option_unknown: {
      title: 'Unknown Java option',
      description:
        'The chosen Java does not know one of the JVM arguments of this server. Choose another Java, then try again.',
    },
    out_of_memory: {
      title: 'Not enough memory',
      description:
        'The server may have run out of memory, or more RAM was allocated than this machine can provide. Choose another amount of RAM, then try again.',
    },
    java_version_mismatch: {
      title: 'Wrong Java version',
      description:
        'The chosen Java may not be compatible with this server. Choose another Java, then try again.',
    },
    world_lock: {
      title: 'World is locked',
      description:
        'The world appears to be locked by another process. Make sure no other server instance or Minecraft client is using this world, then try again.',
    },
    plugin_crash: {
      title: 'Plugin failed to load',
      description:
        'One or more plugins may have crashed on startup. Check the console output to see which plugin caused the issue, then leave it out or choose another version of it.',
    },
    fabric_mod_error: {
      title: 'Mod loading error (Fabric)',
      description:
        'Fabric could not load one or more mods. Check the console output for the mod named in the error, then leave it out or choose a version that fits your Minecraft version and the other mods.',
    },
    forge_mod_error: {
      title: 'Mod loading error (Forge)',
      description:
        'Forge could not load one or more mods. Check the console output for the mod named in the error, then leave it out or choose a version that fits your Minecraft and Forge versions.',
    },
    mod_missing: {
      title: 'A mod is missing',
      description:
        'One of the mods needs another mod that the server does not have, or not in the right version. The console output names it: add that mod, then try again.',
    },
    datapack_error: {
      title: 'Data pack cannot be loaded',
      description:
        'A data pack of the world, or one inside a mod, is broken or made for another Minecraft version. The console output names it: remove that data pack or choose another version of it, then try again.',
    },
    mod_conflict_error: {
      title: 'Mod conflict',
      description:
        'Two or more mods appear to be incompatible with each other. Check the console output to identify the conflicting mods, then leave one of them out.',
    },
    mod_crash_error: {
      title: 'Server crashed on startup',
      description:
        'The server crashed during launch. This is often caused by a broken or incompatible mod — leave out mods that you have added, then try again.',
    },
    client_mod_error: {
      title: 'Client-only mod on server',
      description:
        'One or more of the chosen mods appear to be client-only and cannot run on a dedicated server. Leave out the mod named in the console output, then try again.',
    },
    minecraft_crash_report: {
      title: 'Minecraft crash',
      description:
        'Minecraft crashed while it started. Check the console output below for details on what went wrong.',
    },
    missing_file: {
      title: 'Missing file',
      description:
        'A required file may be missing — the server jar or a critical library may not have downloaded correctly. Try running setup again.',
    },
    java_not_found: {
      title: 'Java not found',
      description:
        'Java could not be found at the chosen path. Choose another Java for this server, then try again.',
    },
    permission_denied: {
      title: 'Permission denied',
      description:
        'The server was blocked from accessing a required file or directory. This can be caused by antivirus software or folder permissions — try running the app as administrator or excluding the server folder from antivirus scans.',
    },
    invalid_path: {
      title: 'Invalid server path',
      description:
        'The server directory path contains characters (like ! or +) that are not supported. Choose a different folder, then try again.',
    },
    download_error: {
      title: 'Download failed',
      description: 'A required file failed to download. Check your internet connection and try again.',
    },
    unsupported_mc_version: {
      title: 'Unsupported Minecraft version',
      description:
        'This Minecraft version may not be supported by the selected mod loader. Try a different loader or Minecraft version.',
    },
    eula_not_accepted: {
      title: 'EULA not accepted',
      description:
        'The Minecraft End User License Agreement has not been accepted, so the server cannot start. Try running setup again to regenerate the eula file.',
    },
    timeout: {
      title: 'Startup timed out',
      description:
        'The server took too long to start. This can happen on slower machines or with large modpacks — close other programs, then try again.',
    },
    unknown: {
      title: 'Unknown error',
      description:
        "We couldn't determine why the server failed to start. Check the console output below for more information.",
    },
  },
} as const;

/**
 * Resolves to the union of the top-level keys of the table, 'preparation' | 'start', so it names
 * the phase in which a server failed and not a single cause. The phase is needed to find a text,
 * because some keys stand in both groups: missing_file advises to run setup again in either one,
 * but is worded differently, and unknown has the title "Setup failed" under preparation and
 * "Unknown error" under start. A cause such as port_conflict exists under start alone, so looking
 * it up under preparation finds nothing. A new top-level group in the table widens this type by
 * itself.
 */
export type CauseKind = keyof typeof CAUSES;
