export const shortcuts = {
  shortcuts: {
    action: {
      console: {
        clear: 'Clear console',
        'focus-input': 'Focus command input',
        history: 'Command history',
        search: 'Toggle log search',
        send: 'Send command',
      },
      dashboard: {
        'jump-console': 'Jump to Console tab',
        kill: 'Kill server',
        'open-server-files': 'Open server files directory',
        restart: 'Restart server',
        start: 'Start server (when offline)',
        stop: 'Stop server (when online)',
        'switch-tab':
          'Switch tab by index (Performance → Console → Players → Backups → Scheduler → Razez-Eziv → Mods/Tunnels → Settings)',
      },
      global: {
        diagnostics: 'System diagnostics',
        help: 'Help & support',
        'new-server': 'New server wizard',
        settings: 'Open app settings',
        'shortcuts-reference': 'Keyboard shortcuts reference',
        'upload-app-logs': 'Upload app logs for support',
        'upload-server-log': 'Upload current server latest.log',
      },
      modal: {
        reference: 'Open keyboard shortcuts reference (this modal)',
      },
      motd: {
        bold: 'Bold',
        italic: 'Italic',
        undo: 'Undo',
      },
      'server-list': {
        navigate: 'Navigate between servers',
        open: 'Open selected server',
        search: 'Toggle server search',
      },
      settings: {
        save: 'Save settings',
      },
    },
    category: {
      console: 'Console Tab',
      dashboard: 'Server Dashboard',
      global: 'Global',
      modal: 'Reference Modal',
      motd: 'MOTD Editor',
      'server-list': 'Server List',
      settings: 'Settings Tab',
    },
    description: 'Quick actions and navigation shortcuts for the entire application.',
    title: 'Keyboard Shortcuts',
  },
} as const;
