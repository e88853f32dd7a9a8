/** Failures of signing in or out and of account changes. Part of the table of all failures. */
export const ACCOUNT_FAILURES = {
  accountServiceNotSetUp: 'This application has no account service.',
  emailMissing: 'Missing email',
  signInCodeIncomplete: 'Enter the 6-digit code from your email',
  signInCodeWrong: 'Invalid or expired code',
  signInMailJustSent: 'You were sent an e-mail a moment ago. You can ask for another one in a minute.',
  signInWithoutSession: 'No session returned',
  signInLinkMissing: 'Missing url',
  signInLinkEmpty: 'No tokens or code found in URL',
  signInCancelled: 'The sign-in was cancelled. Nobody was signed in.',
  signInLinkOfOthers:
    'This sign-in link does not belong to a sign-in that was begun on this computer, or it was used already. Sign in once more.',
  /** A question: the window asks the user and, after an agreement, sends the link again. */
  signInLinkUnasked:
    'A link wants to sign this computer in as {{email}}. Agree only if this is your account and you have opened the link yourself.',
  accountDataLate:
    'You are signed in, but your friends and servers cannot be read at the moment. They appear as soon as the account service answers.',
  signOutNotStored:
    'You are signed out, but the stored sign-in could not be deleted, and the next start would use it. Delete {{file}} yourself.',
  notSignedIn: 'Not signed in',
  notAuthenticated: 'Not authenticated',
  setupNeedsSignIn: 'User not authenticated. Cannot link server to cloud.',
  userNotFound: 'User with username "{{username}}" not found',
  userIsMember: 'User "{{username}}" is already a member of this server.',
  usersMissing: 'No user IDs provided',
  memberHasNotAnswered:
    '{{username}} has not accepted your friend request yet. You can add them as soon as they have.',
  memberNotAsked:
    'Only your friends, and users who have accepted an invitation to this server, can become members. Send a friend request first.',
  memberNotRemoved:
    'The member was not removed. Only the owner of a server can remove others, and nobody can remove its owner.',
  pictureNotAnImage: 'Invalid image format',
  pictureTooLarge: 'Image is too large',
  usernameTaken: 'The name {{username}} is taken. Choose another one.',
  usernameUnfit:
    'A name has 3 to 25 characters: letters, numbers, underscores (_), dots (.) and asterisks (*).',
  websiteLinkMissing: 'No handoff URL returned',
} as const;
