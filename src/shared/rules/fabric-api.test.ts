/*
 * Checks which rows count as Fabric API, by ids, name, slug or file name, and that "Fabric APIs"
 * and a plain string do not.
 */
import { expect, test } from 'vitest';
import { isFabricApiMod } from './fabric-api';

test.each([
  [{ id: 'P7dR8mSH' }, true],
  [{ curseForgeId: '306612', name: 'Other' }, true],
  [{ source: 'curseforge', projectId: '306612' }, true],
  [{ source: 'modrinth', projectId: '306612' }, false],
  [{ name: 'Fabric API 0.92.0' }, true],
  [{ name: 'Fabric APIs' }, false],
  [{ fileName: 'Fabric-API-0.9.jar' }, true],
  [{ slug: 'fabric-language-kotlin' }, false],
  ['fabric-api', false],
])('%j is Fabric API: %s', (mod, is) => {
  expect(isFabricApiMod(mod)).toBe(is);
});
