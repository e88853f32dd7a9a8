/*
 * Tries `readOwnFile` on real files: a regular file of this user is read, a pipe or another user's
 * file gives undefined, and a link throws.
 */
import { execFileSync } from 'node:child_process';
import { chownSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { readOwnFile } from './heap';

test.runIf(process.platform !== 'win32')('reads only files of this user, and never blocks', () => {
  const folder = mkdtempSync(join(tmpdir(), 'heap-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const at = (name: string) => join(folder, name);
  writeFileSync(at('own'), 'counters');
  expect(String(readOwnFile(at('own')))).toBe('counters');

  // Nothing ever writes to this pipe, so opening it without `O_NONBLOCK` would hang the test.
  execFileSync('mkfifo', [at('pipe')]);
  expect(readOwnFile(at('pipe'))).toBeUndefined();
  // The target itself is readable, so the error can only come from the link.
  symlinkSync(at('own'), at('link'));
  expect(() => readOwnFile(at('link'))).toThrow();
  if (process.getuid?.() !== 0) return; // only root may change the owner of a file
  writeFileSync(at('foreign'), 'counters');
  chownSync(at('foreign'), 12_345, 12_345);
  expect(readOwnFile(at('foreign'))).toBeUndefined();
});
