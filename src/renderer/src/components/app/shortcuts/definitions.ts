/** The shortcuts by kind of screen, as listed in the reference. Key names are those of Windows and Linux. */
export const SHORTCUT_DEFINITIONS = [
  {
    category: 'global',
    shortcuts: [
      { id: 'global.new-server', keys: 'Ctrl+N' },
      { id: 'global.settings', keys: 'Ctrl+,' },
      { id: 'global.shortcuts-reference', keys: 'Ctrl+/' },
      { id: 'global.help', keys: 'F1' },
      { id: 'global.diagnostics', keys: 'F3' },
      { id: 'global.upload-app-logs', keys: 'F4' },
      { id: 'global.upload-server-log', keys: 'F6' },
    ],
  },
  {
    category: 'server-list',
    shortcuts: [
      { id: 'server-list.navigate', keys: '↑ / ↓' },
      { id: 'server-list.open', keys: 'Enter' },
      { id: 'server-list.search', keys: 'Ctrl+F' },
    ],
  },
  {
    category: 'dashboard',
    shortcuts: [
      { id: 'dashboard.switch-tab', keys: 'Alt+1 – Alt+9' },
      { id: 'dashboard.open-server-files', keys: 'Alt+0' },
      { id: 'dashboard.jump-console', keys: 'Ctrl+`' },
      { id: 'dashboard.start', keys: 'Ctrl+Enter' },
      { id: 'dashboard.stop', keys: 'Ctrl+.' },
      { id: 'dashboard.restart', keys: 'Ctrl+R' },
      { id: 'dashboard.kill', keys: 'Ctrl+Shift+K' },
    ],
  },
  {
    category: 'console',
    shortcuts: [
      { id: 'console.search', keys: 'Ctrl+F' },
      { id: 'console.send', keys: 'Enter' },
      { id: 'console.history', keys: '↑ / ↓' },
      { id: 'console.clear', keys: 'Ctrl+L' },
      { id: 'console.focus-input', keys: 'Ctrl+K' },
    ],
  },
  { category: 'settings', shortcuts: [{ id: 'settings.save', keys: 'Ctrl+S' }] },
  {
    category: 'motd',
    shortcuts: [
      { id: 'motd.bold', keys: 'Ctrl+B' },
      { id: 'motd.italic', keys: 'Ctrl+I' },
      { id: 'motd.undo', keys: 'Ctrl+Z' },
    ],
  },
] as const;
