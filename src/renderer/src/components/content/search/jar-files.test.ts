/*
 * Tests `newJars` with a stubbed host bridge that returns a file's `webkitRelativePath` as its
 * local path.
 */
import { expect, test, vi } from 'vitest';
import { newJars } from './jar-files';

test('takes each ".jar" file once, also with the name of a file from another folder', () => {
  const getLocalPath = ({ webkitRelativePath }: File) => webkitRelativePath;
  vi.stubGlobal('window', { hostBridge: { files: { getLocalPath } } });
  const given = ['a/mod.JAR', 'b/mod.JAR', 'b/mod.JAR', 'a/notes.txt', 'a/old.jar'];
  const files = given.map((path) => ({ name: path.slice(2), webkitRelativePath: path }) as File);
  // The second "b/mod.JAR" repeats a path, "a/notes.txt" is no ".jar", and "a/old.jar" is already
  // listed.
  expect(newJars(files, ['a/old.jar'])).toEqual(files.slice(0, 2));
});
