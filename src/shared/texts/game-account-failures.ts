/** Failures of signing in to the game and of playing with an account. Part of the table of all failures. */
export const GAME_ACCOUNT_FAILURES = {
  microsoftPageOpen: 'Authentication window is already open. Please complete or close the existing window.',
  microsoftPageClosed: 'The Microsoft page was closed before you were signed in. Sign in once more.',
  microsoftUnreachable: 'Microsoft cannot be reached. Check your internet connection, or try again later.',
  microsoftRefuses: 'Microsoft has not signed you in: {{detail}}',
  networkInTheWay:
    'This network answers in place of the service. Hotels and schools often ask for a sign-in first: open any web page in your browser, sign in there, then try again.',
  xboxAccountMissing:
    'This Microsoft account has no Xbox profile yet. Sign in at xbox.com once to create one, then try again.',
  xboxNotInCountry:
    'Xbox, which the game needs for signing in, is not offered in the country of this account.',
  xboxAgeUnconfirmed:
    'Xbox wants to know your age first. Sign in at xbox.com and confirm it, then try again.',
  xboxChildAccount:
    'This is the account of a child. An adult has to add it to a Microsoft family before it can play.',
  minecraftRefusesApplication:
    'The makers of the game do not let this application sign you in. Update it, or play as a guest.',
  minecraftNotOwned:
    'This Microsoft account does not have Minecraft: Java Edition, or no player name yet. Open the game from its own launcher once, or sign in with another account.',
  minecraftAccountNotFound: 'Account not found: {{accountId}}',
  minecraftSignedOut: 'Account is signed out. Please sign in again.',
  minecraftSignInMissing: 'Account signed out of Microsoft',
  minecraftAccountDropped: 'Account removed due to authentication failure',
  noActiveMinecraftAccount: '[MCAuth] No active Minecraft account selected.',
  minecraftSignInNotKept:
    'You stay signed in to Minecraft only until the application closes, because the password store of this computer is locked or missing.',
  secretStoreClosed:
    'Your Minecraft sign-in cannot be read, because the password store of this computer is locked or missing. Unlock it, or sign in to Microsoft once more.',
  xboxNumberMissing:
    'Missing Minecraft XUID. Sign in with Microsoft for this account once, or set mc_accounts.xuid.',
  minecraftIdMissing: 'Missing uuid',
  minecraftAccountNotLinked: 'Account not linked to this user',
  noMinecraftAccount: 'No active Minecraft account',
} as const;
