/*
 * Starts the service as its own process and sends it update requests: three that must fail, then
 * one that must replace the jar.
 */
import { expect, test } from 'vitest';
import { setUpJars, tree } from './jars/testing/setup';
import { TestService } from './testing/service';

const setup = setUpJars();

test('an update replaces the jar that it names', async () => {
  const service = await TestService.start(setup.serverDir);
  try {
    for (const [request, status, body] of [
      [{}, 400, { error: 'serverType required' }],
      [{ serverType: 'paper' }, 400, { error: 'version required for paper/vanilla' }],
      [{ serverType: 'vanilla', version: '1.99' }, 500, { error: 'Version 1.99 not found in manifest' }],
      [{ serverType: 'paper', version: '1.21.4' }, 200, { updated: true, version: '1.21.4', build: 232 }],
    ] as const) {
      expect(await service.post('/update', request)).toEqual({ status, body });
    }
    // The answer alone would not show that the jar was exchanged, so the folder is checked too.
    expect(tree(setup.serverDir)['server.jar']).toMatch(/paper-1\.21\.4-232\.jar$/);
  } finally {
    await service.end();
  }
});
