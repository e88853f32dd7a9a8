export const words = {
  save: 'Save',
  saving: 'Saving...',
  cancel: 'Cancel',
  discard: 'Discard Changes',
  settingsSaved: 'Settings saved',
  settingsSavedDescription: 'Your application settings have been updated.',
  error: 'Error',
  failedToSaveSettings: 'Failed to save settings',
  unsavedChanges: 'You have unsaved changes!',
  close: 'Close',
  open: 'Open',
  language: 'Language',
  unknownError: 'Unknown error',
  loading: 'Loading...',
  moreAbout: 'More about "{{name}}"',
  notifications: 'Notifications',
  offline: {
    title: 'You are offline',
    silentTitle: 'The service does not answer',
    description: 'Check your internet connection. Your own servers keep running without it.',
  },
  screenFailed: {
    title: 'This screen ran aground',
    description: 'Your servers are not affected.',
  },
  aria: {
    closeAndReturn: 'Close and return to server list',
  },
  actions: {
    scrollToBottom: 'Scroll to bottom',
  },
  pagination: {
    pagination: 'Pagination',
    previousAria: 'Go to previous page',
    nextAria: 'Go to next page',
    next: 'Next',
  },
  errorPanel: {
    tryAgain: 'Try Again',
    diagnosticsCopied: 'Diagnostics copied to clipboard!',
    failedToCopyDiagnostics: 'Failed to copy diagnostics',
    copied: 'Copied',
    copyDiagnostics: 'Copy Diagnostics',
    discordSupport: 'Discord Support',
  },
  analytics: {
    allowTracking: 'Allow anonymous usage tracking',
    description:
      'All data is anonymous and holds no personal information. It includes the Minecraft version, the server type and the application version.',
    privacyPolicy: 'View Privacy Policy',
  },
} as const;
