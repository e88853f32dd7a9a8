/** Failures of friends, invitations and requests to join. Part of the table of all failures. */
export const SOCIAL_FAILURES = {
  accountNotFound: 'User not found',
  notificationNotFound: 'Notification not found',
  requestsNotChecked: 'Failed to check existing requests',
  friendIsSelf: 'Cannot send a friend request to yourself',
  friendAlready: 'You are already friends with this user',
  friendAskedAlready: 'You have already sent this user a friend request',
  friendHasAsked: 'This user has already sent you a friend request',
  friendRequestRefused: 'Failed to send friend request ({{status}})',
  friendshipNotFound: 'Friendship not found',
  sharedServerNotFound: 'Server not found',
  serverNotShared: 'Server is not synced to Supabase yet',
  inviteNeedsOwner: 'You must be the owner of this server to send invites',
  inviteOfAccount:
    '{{server}} belongs to the account {{owner}}. Sign in with that account to invite players to it.',
  inviteOfOtherAccount:
    '{{server}} belongs to another account that was signed in on this computer. Sign in with that account to invite players to it.',
  inviteToSelf: 'Cannot invite yourself',
  invitePending: 'Invite already pending for this user',
  inviteRefused: 'Failed to send invite ({{status}})',
  inviteNotFound: 'Notification not found in cache',
  invitedServerNotRead: 'Failed to fetch local server data',
  whitelistOfOwnServer: 'Cannot request whitelist on your own server',
  whitelistRequestPending: 'Whitelist request already pending',
  whitelistRequestRefused: 'Failed to send request ({{status}})',
  notificationIncomplete: 'Notification missing {{field}}',
  whitelistServerNotHere: 'Server not found locally. Please make sure the server is linked.',
  playerIsSomebodyElse:
    'The Minecraft account of this request does not belong to "{{player}}". Ask whoever has sent it to choose the account they play with and to send it again.',
} as const;
