import type { Step } from '#node/steps';
import {
  checkAccess,
  chooseLoader,
  endGame,
  ensureNarratorDisabled,
  findJava,
  findLauncher,
  chooseAddress,
  type Launch,
  openSession,
  prepareMods,
  removeSignIn,
  startGame,
  writeSignIn,
} from '../services/game/launch';

/** From the press on Join to the game. A cancellation takes effect at every moment. */
export const launchGame: readonly Step<Launch>[] = [
  { name: 'launcher', run: findLauncher, onFailure: 'ends' },
  { name: 'session of the player', run: openSession, onFailure: 'ends' },
  // Before anything is fetched for somebody who may not play there.
  { name: 'bans and whitelist', run: checkAccess, after: ['session of the player'], onFailure: 'ends' },
  { name: 'mods of the server', run: prepareMods, onFailure: 'ends' },
  { name: 'way to the server', run: chooseAddress, after: ['mods of the server'], onFailure: 'ends' },
  // A modpack may bring settings of its own.
  { name: 'silent narrator', run: ensureNarratorDisabled, after: ['mods of the server'] },
  { name: 'version of the loader', run: chooseLoader, after: ['mods of the server'] },
  { name: 'Java', run: findJava },
  // Last before the game: it must not lie there longer than needed.
  {
    name: 'sign-in for the launcher',
    run: writeSignIn,
    undo: removeSignIn,
    after: ['session of the player'],
    onFailure: 'ends',
  },
  {
    name: 'game',
    run: startGame,
    undo: endGame,
    after: ['launcher', 'way to the server', 'version of the loader', 'Java', 'sign-in for the launcher'],
    onFailure: 'ends',
  },
  // The launcher has read it.
  { name: 'end of the sign-in', run: removeSignIn, after: ['game'] },
];
