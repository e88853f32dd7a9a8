export const enSettings = {
  appBehavior: {
    closeToTray: 'Close to System Tray',
    fullyQuit: 'Fully Quit',
    askOnClose: 'Ask me',
    onClose: 'When you close the app:',
    onCloseDescription: 'Quitting stops all running servers',
    openOnStartup: 'Start VezorIvarive on System Startup:',
    openOnStartupDescription: 'Launch VezorIvarive minimized to tray when your computer starts',
  },
  theme: {
    title: 'Theme',
    classicQuorl: 'Classic Quorl',
    light: 'Light',
    dark: 'Dark',
    halloweenLight: 'Halloween Light',
    halloweenDark: 'Halloween Dark',
    christmasLight: 'Christmas Light',
    christmasDark: 'Christmas Dark',
    catppuccinMocha: 'Catppuccin Mocha',
    systemTheme: 'System Theme',
  },
  defaultDirectories: {
    serversDirectory: 'Servers Directory:',
    serversDirectoryDescription: 'New servers are kept here',
  },
  unavailable: {
    title: 'Your settings cannot be read',
    description: 'The application could not open them. Try again in a moment.',
  },
} as const;
