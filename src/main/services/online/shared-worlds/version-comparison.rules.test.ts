/*
 * Tests, with one table, what must happen before a game starts and which relation the window shows
 * for the same pair of versions.
 */
import { expect, it } from 'vitest';
import { requiredSync, syncRelationOf, type VersionComparison } from './version-comparison';

// `isRestored` matters only while the versions differ: 5 and 5 give 'nothing', but 5 and 4 give
// 'ask' instead of 'fetch'. An own version of 6 against 5 in the cloud still gives 'fetch',
// because the versions are compared for equality, not order.
it.each<[VersionComparison, ReturnType<typeof requiredSync>, ReturnType<typeof syncRelationOf>]>([
  [{ isOwner: true }, 'nothing', 'no_cloud_upload'],
  [{ isOwner: false }, 'wait', 'no_cloud_upload'],
  [{ cloud: 5, own: 5, isOwner: false }, 'nothing', 'synced'],
  [{ cloud: 5, own: 5, isOwner: false, isReplaced: true }, 'ask', 'synced'],
  [{ cloud: 5, own: 4, isOwner: false, isReplaced: true }, 'ask', 'cloud_ahead'],
  [{ cloud: 5, own: 5, isOwner: false, isRestored: true }, 'nothing', 'synced'],
  [{ cloud: 5, own: 4, isOwner: false, isRestored: true }, 'ask', 'cloud_ahead'],
  [{ cloud: 5, own: 5, isOwner: false, choice: 'local' }, 'keep own', 'synced'],
  [{ cloud: 5, own: 5, isOwner: false, choice: 'cloud' }, 'fetch', 'synced'],
  [{ cloud: 5, isOwner: true }, 'fetch', 'cloud_ahead'],
  [{ cloud: 5, own: 4, isOwner: true }, 'fetch', 'cloud_ahead'],
  [{ cloud: 5, own: 6, isOwner: true }, 'fetch', 'cloud_ahead'],
  [{ cloud: 5, own: 4, isOwner: true, choice: 'local' }, 'keep own', 'cloud_ahead'],
])('compares %j: %s', (comparison, need, relation) => {
  expect([requiredSync(comparison), syncRelationOf(comparison)]).toEqual([need, relation]);
});
