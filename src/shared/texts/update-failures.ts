/** Failures of the application's update. Part of the table of all failures. */
export const UPDATE_FAILURES = {
  updaterNotActive: 'Auto-updater is not active on this installation.',
  updateFeedInvalid: 'Invalid response from update server',
  updateFeedNotSetUp: 'This application has no service that tells about new versions.',
  updateNotFound: 'There is no newer version than {{version}}.',
  updateWithoutFile: 'Version {{version}} is not offered for this kind of installation. Download it by hand.',
  updateFolderNotWritable:
    'You may not write to {{folder}}. Update from the account that owns this folder, or let that account give you the right to write there.',
  updateUntrusted:
    'Version {{version}} was not signed by the makers of this application and is not installed. Try again later.',
  updateDoesNotRun:
    'Version {{version}} does not run on this computer, so that the present one stays. {{detail}}',
  updateEndedAtStart:
    'Version {{version}} ended when it was started on this computer, so that the present one stays.',
  updateNotInstalled:
    'Version {{version}} could not be installed, so that the present one stays. The disk may be full, or a program may have used its files. To try again, check for updates in the settings.',
} as const;
