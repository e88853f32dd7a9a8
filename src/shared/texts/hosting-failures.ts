/** Reasons why this computer cannot host a shared world now. Part of the table of all failures. */
export const HOSTING_FAILURES = {
  hostedElsewhere: 'Could not claim host for cloud operations. Another user/device is managing this server.',
  ownerUploadsFirst:
    'The server owner has not uploaded this server to the cloud yet. Wait for them to upload, then try again.',
  notSharedWithYou:
    'This world is not shared with you any more. The copy on this computer stays, and you can start it for yourself.',
  copyOfOtherAccount:
    'This shared server belongs to another account on this computer. Sign in with that account to host it.',
  sharedWorldOnItsWay:
    'The world of this server is on its way to the cloud or from there. Wait until that is done, then try again.',
  sharedWorldInUse: 'Stop the server first: the files of its world are about to be replaced.',
  /** A question: the window repeats the start with the user's answer. */
  unsentPlay:
    'Local changes have been detected that differ from the cloud version. Choose which of them to play on.',
  cloudVersionNotKept:
    'The version in the cloud could not be kept as a backup, and so the one on this computer does not replace it. Play on the one in the cloud, or try again later.',
  sharedWorldLost:
    'The world of this server is not in {{folder}} any more, and a new one would replace it for everybody. If the folder lies on an external or network drive, connect that drive. Otherwise download the world from the cloud again.',
  sharedCopyHere:
    'This shared world is on this computer already, as "{{server}}". Use that server: two copies would soon be two different worlds.',
  linkCutShort:
    'This shared world is on this computer already, as "{{server}}", but linking it was cut short. Link that server once more.',
  notLinkedYet: 'Server must be synced to cloud before linking. Please wait a moment and try again.',
  linkRefused: 'LINK_SERVER_FULL RPC failed: {{detail}}',
  uploadSettingsForbidden: 'You do not have access to change upload settings for this server',
  backupEntryNotMade: 'Backup upload succeeded but failed to create backup entry: {{detail}}',
  hostSettingsMissing:
    'Host server settings are not available in the cloud yet. Ask the owner to upload or save settings, then try Download again.',
  restoreUnderWay: 'A backup of this server is being restored already. Wait until that is done.',
  sharedPlayWaits:
    'What was played has not arrived in the cloud yet: {{detail}} VezorIvarive keeps trying, and nobody else can host until then.',
  hostRoleWaits:
    'Your group has not heard yet that you are done hosting: {{detail}} VezorIvarive keeps trying, and nobody else can host until then.',
  restoreWaits:
    'The backup has not been restored yet: {{detail}} VezorIvarive keeps trying, and nobody else can host until then.',
  restoreGivenUp:
    'The backup was not restored: {{detail}} The world in the cloud stays as it was, and your group can host again. Try again later.',
  unlinkUnanswered:
    'The cloud has not said whether it has deleted the world, and may still do so within minutes. All of it is on this computer.',
  lastPlayNotSent:
    'What was last played here has not reached your group yet, and would be lost for everybody: {{detail}} The server stays until that has worked.',
  /** A question: the window repeats the request to leave with the user's answer. */
  lastPlayStaysHere:
    'What was last played here has not reached your group yet: {{detail}} Try again later, or leave all the same. Then that play stays on this computer alone.',
  unsentPlayHere:
    'The latest changes to the world on this computer were not uploaded, and your group has another version. Start this server once and choose which of them to play on: the other one is kept. After that, try again.',
  sharedNotHere:
    'This server is not on this computer, and unlinking it would delete its world for everybody. Add it to this computer first. If nobody needs the world any more, dismiss the server in the list of servers.',
  sharedNotFetchedYet:
    'The world of {{server}} has not been downloaded to this computer yet. Start the server once, then copy it.',
  safetyCopyLeft:
    'A cloud backup was not completely restored. The server folder as it was before is kept in {{folder}}',
  sharedNeverFetched:
    'This world is not shared with you any more, and it was never downloaded to this computer. You can delete this server.',
} as const;
