/*
 * Shows that writing 100,000 bytes to a disk of 64 KiB fails with ENOSPC, yet leaves the file
 * behind.
 */
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { afterEach, expect, it } from 'vitest';
import { canMount, smallDisk } from './small-disk';
/**
 * Only the last folder is created here; its parent must exist.
 */
const f = mkdtempSync('/tmp/oneway/d');
afterEach(() => rmSync(f, { recursive: true }));
it('x', async () => {
  using _disk = smallDisk(`${f}/a`, '64k');
  await new Promise((r) => setTimeout(r, 10));
  expect(() => writeFileSync(`${f}/a/b`, Buffer.alloc(100000))).toThrow('ENOSPC');
  expect(canMount).toBe(true);
  expect(existsSync(`${f}/a/b`)).toBe(true);
});
