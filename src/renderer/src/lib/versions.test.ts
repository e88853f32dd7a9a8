import { expect, it } from 'vitest';
import type { ServerRecord } from '#shared/types/server-record';
import { compareVersions, extractUniqueServerVersions } from './versions';

it('sorts versions of all formats', () => {
  const ascending = [
    ['', undefined],
    ['Beta 2'],
    ['beta 10'],
    ['latest'],
    ['1.7', '1.07', 'v1.7.0', 'V.1.7'],
    ['1.9'],
    ['1.10'],
    ['1.20', ' 1.20.0 '],
    ['1.20.1-pre2'],
    ['1.20.1-pre10'],
    ['1.20.1-rc1'],
    ['1.20.1'],
    ['24w14a'],
  ];
  const places = ascending.flatMap((same, place) => same.map((version) => ({ version, place })));
  for (const a of places) {
    for (const b of places) {
      const pair = `${a.version} against ${b.version}`;
      expect(Math.sign(compareVersions(a.version, b.version)), pair).toBe(Math.sign(a.place - b.place));
    }
  }
});

it('lists each version of some servers once, the oldest first', () => {
  const versions = ['1.20.1', ' 1.20.1', '', undefined, '1.8.9', '1.21'];
  const servers = versions.map((version) => ({ version }) as ServerRecord);
  expect(extractUniqueServerVersions(servers)).toEqual(['1.8.9', '1.20.1', '1.21']);
});
