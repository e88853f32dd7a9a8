import type { Step } from '#node/steps';
import {
  checkAccess,
  chooseAddress,
  chooseLoader,
  endGame,
  ensureNarratorDisabled,
  findJava,
  findLauncher,
  type Launch,
  openSession,
  prepareMods,
  removeSignIn,
  startGame,
  writeSignIn,
} from '../services/game/launch';

/** From pressing Join to the start of the game. Can be cancelled at any time. */
export const launchGame: readonly Step<Launch>[] = [
  { name: 'find launcher', run: findLauncher, onFailure: 'abort' },
  { name: 'open player session', run: openSession, onFailure: 'abort' },
  // Checked before any download, because the player may not be allowed to join.
  { name: 'check bans and whitelist', run: checkAccess, after: ['open player session'], onFailure: 'abort' },
  { name: 'prepare mods', run: prepareMods, onFailure: 'abort' },
  { name: 'choose server address', run: chooseAddress, after: ['prepare mods'], onFailure: 'abort' },
  // Runs after the mods, because a modpack may contain settings of its own.
  { name: 'disable narrator', run: ensureNarratorDisabled, after: ['prepare mods'] },
  { name: 'choose loader version', run: chooseLoader, after: ['prepare mods'] },
  { name: 'find Java', run: findJava },
  // Written last, because the file contains tokens and should exist only briefly.
  {
    name: 'write launcher sign-in',
    run: writeSignIn,
    undo: removeSignIn,
    after: ['open player session'],
    onFailure: 'abort',
  },
  {
    name: 'start game',
    run: startGame,
    undo: endGame,
    after: [
      'find launcher',
      'choose server address',
      'choose loader version',
      'find Java',
      'write launcher sign-in',
    ],
    onFailure: 'abort',
  },
  // The launcher has read the file by now.
  { name: 'remove launcher sign-in', run: removeSignIn, after: ['start game'] },
];
