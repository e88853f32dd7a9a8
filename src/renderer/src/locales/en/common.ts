export const enCommon = {
  'common.cancel': 'Cancel',
  'common.close': 'Close',
  'common.failedToSaveSettings': 'Failed to save settings',
  'common.language': 'Language',
  'common.loading': 'Loading...',
  'common.moreAbout': 'More about "{{name}}"',
  'common.notifications': 'Notifications',
  'common.save': 'Save',
  'common.saving': 'Saving...',
  'common.tryAgain': 'Try again',

  'common.offline.title': 'You are offline',
  'common.offline.description': 'Check your internet connection. Your own servers keep running without it.',
  'common.screenFailed.title': 'This screen ran aground',
  'common.screenFailed.description': 'Your servers are not affected.',

  'common.sidebar.home': 'Home',
  'common.sidebar.navigation': 'Main navigation',

  'closeBehavior.title': 'What should happen when you close the app?',
  'closeBehavior.description':
    'Choose how VezorIvarive should behave when you click the close button. You can change this preference later in settings.',
  'closeBehavior.trayTitle': 'Close to System Tray',
  'closeBehavior.trayDescription':
    'Keep the app running in the background and maintain all server connections',
  'closeBehavior.trayTooltip':
    'The app will minimize to your system tray and continue running. Your Minecraft servers will stay online and accessible.',
  'closeBehavior.quitTitle': 'Fully Quit',
  'closeBehavior.quitDescription': 'Close the app completely and stop all running servers',
  'closeBehavior.quitTooltip':
    'The app will close completely and all Minecraft servers will be stopped. Players will be disconnected.',
  'closeBehavior.remember': 'This choice will be remembered for future sessions',
  'closeBehavior.continue': 'Continue',
} as const;
