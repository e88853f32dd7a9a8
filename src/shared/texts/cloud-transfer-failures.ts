/** Failures of uploads and downloads of a shared world. Part of the table of all failures. */
export const CLOUD_TRANSFER_FAILURES = {
  cloudNeedsSignIn: 'Sign in first: the cloud copy of this world belongs to its members.',
  cloudKeepsChanging: 'Others are uploading this world at the moment. Try again in a minute.',
  worldKeepsChanging:
    'Something keeps changing the files of this world. Close other programs that use them, and try again.',
  cloudEmpty: 'No cloud upload exists for this server yet. Upload first, then download.',
  cloudFilesLost:
    '{{file}} is not in the cloud any more, so that this version cannot be fetched. Restore a backup of it instead.',
  cloudFileGrows:
    'The download was stopped, because {{file}} would need far more room than was uploaded. Ask the member who hosted last to check that file, or restore a backup of the world.',
  uploadUnanswered:
    'Everything was sent, but the cloud has not said whether it arrived. This is settled with the next transfer, before anything else.',
} as const;
