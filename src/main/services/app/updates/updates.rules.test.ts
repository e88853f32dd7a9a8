import { expect, it } from 'vitest';
import { detectPackageManager, getUpdateCommandForManager } from './installation';
import { isNewer } from './version';

it.each([
  ['1.10.0', '1.9.3', true],
  ['1.2.0', '1.2.0', false],
  ['1.2.0-beta.1', '1.2.0', false],
  ['1.2.0', '1.2.0-beta.1', true],
  ['1.2.0-beta.10', '1.2.0-beta.2', true],
  ['1.2.0-beta.1', '1.2.0-beta', true],
  ['1.2.0-beta', '1.2.0-1', true],
  ['1.2.1-alpha', '1.2.0', true],
])('%s after %s: %s', (version, than, expected) => {
  expect(isNewer(version, than)).toBe(expected);
});

it('refuses what is no version', () => {
  expect(() => isNewer('newest', '1.0.0')).toThrow('Invalid Version: newest');
});

it.each([
  ['darwin', {}, undefined, 'brew', 'brew upgrade --cask vezorivarive'],
  ['win32', {}, 'installer', 'direct', undefined],
  ['linux', { APPIMAGE: '/a', SNAP: '/s' }, 'appimage', 'direct', undefined],
  ['linux', { SNAP: '/s' }, 'apt', 'snap', 'sudo snap refresh vezorivarive'],
  ['linux', { FLATPAK_ID: 'x' }, 'apt', 'flatpak', 'flatpak update com.vezorivarive.app'],
  ['linux', {}, 'apt', 'apt', 'sudo apt update && sudo apt --only-upgrade install vezorivarive'],
  ['linux', {}, 'folder', 'direct', undefined],
] as const)(
  '%s with %j, installed as %s, is renewed by %s',
  (platform, env, installation, manager, command) => {
    expect(detectPackageManager(platform, env, installation)).toBe(manager);
    if (command) expect(getUpdateCommandForManager(manager)).toBe(command);
  },
);
