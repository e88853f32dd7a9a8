/*
 * Checks which update manager is chosen from the platform, the environment and the recorded kind
 * of installation, and which command belongs to it. In the Linux cases, APPIMAGE wins over SNAP,
 * and SNAP over an installation recorded as apt.
 */
import { expect, it } from 'vitest';
import { detectPackageManager, getUpdateCommandForManager } from './installation';

it.each([
  ['darwin', {}, undefined, 'brew', 'brew upgrade --cask vezorivarive'],
  ['win32', {}, 'installer', 'direct', undefined],
  ['linux', { APPIMAGE: '/a', SNAP: '/s' }, 'appimage', 'direct', undefined],
  ['linux', { SNAP: '/s' }, 'apt', 'snap', 'sudo snap refresh vezorivarive'],
  ['linux', { FLATPAK_ID: 'x' }, 'apt', 'flatpak', 'flatpak update com.vezorivarive.app'],
  ['linux', {}, 'apt', 'apt', 'sudo apt update && sudo apt --only-upgrade install vezorivarive'],
  ['linux', {}, 'folder', 'direct', undefined],
] as const)(
  '%s with %j, installed as %s, is updated by %s',
  (platform, env, installation, manager, command) => {
    expect(detectPackageManager(platform, env, installation)).toBe(manager);
    // Rows without a command check the manager alone.
    if (command) expect(getUpdateCommandForManager(manager)).toBe(command);
  },
);
