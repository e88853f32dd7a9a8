import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import type { HostBridge } from '#shared/types/core/host-bridge';
import { forge } from '../sandbox/stand-ins/loaders';
import { webApi } from '../sandbox/stand-ins/web-api';
import { TestUser } from './application';
import { OutsideWorld } from './outside-world';

let user: TestUser;
let world: OutsideWorld;
beforeEach(async () => {
  user = new TestUser();
  world = await OutsideWorld.start(user, [forge(), webApi()]);
});
afterEach(async () => {
  await user.leave();
  await world.stop();
});

it('shows a toast while a page waits for the right file, with a button to cancel', async () => {
  const { page } = await user.open({ env: world.env });
  // Deliberately not awaited, because the call ends only when the user cancels. The test works on
  // the toast meanwhile and awaits the answer afterwards.
  const answer = page.evaluate(() => {
    const { hostBridge } = globalThis as unknown as { hostBridge: HostBridge };
    return hostBridge.openCurseforgeDownloadBrowser({
      slug: 'crooked-tower',
      modName: 'Crooked Tower',
      context: 'cache',
      latestFiles: [{ id: 5_100_003 }],
    });
  });
  const notice = page.locator('[data-sonner-toast]');
  await notice.getByText('Another file came from CurseForge').waitFor();
  expect(await notice.count()).toBe(1);
  // The toast names the file that arrived, so the user can see what was wrong with it.
  expect(await notice.innerText()).toContain('crooked-tower-1.0.jar');
  await notice.getByRole('button', { name: 'Cancel' }).click();
  // Even a cancelled request answers with the file that was asked for, 5100003, and not with the
  // one that came.
  expect(await answer).toEqual({ success: false, fileID: 5_100_003 });
  await notice.waitFor({ state: 'detached' });
});

it('creates a server with mods from CurseForge, one of which needs a download in the browser', async () => {
  const { page } = await user.open({ env: world.env });
  const serverDirectory = join(user.home, 'servers', 'gates');
  // This function runs inside the page and cannot see variables of the test, so the directory is
  // handed over as an argument.
  const made = await page.evaluate(async (directory) => {
    const { hostBridge } = globalThis as unknown as { hostBridge: HostBridge };
    const phases: string[] = [];
    // Listening starts before the pipeline does, otherwise the first phase could be missed.
    hostBridge.ipc.on('cf-browser-download-status', ({ phase }) => void phases.push(phase));
    const search = await hostBridge.curseforgeSearch({ query: 'a' });
    // A failed search gives an empty list, so no mod would be requested and the expected phases
    // below would be missing.
    const projects = search.success ? search.data.data.map(({ id }) => id) : [];
    const lists = await Promise.all(
      projects.filter((id) => [510_000, 510_002].includes(id)).map((id) => hostBridge.getCfModFiles(id)),
    );
    // Only the first file of each project is requested, and a project without files adds nothing
    // to the list.
    const answer = await hostBridge.ipc.invoke('wizard-run-creation-pipeline', {
      serverId: 'gates',
      config: {
        serverType: 'forge',
        serverName: 'Gates',
        serverDirectory: directory,
        selectedMinecraftVersion: '1.21.1',
        selectedForgeLoaderVersion: '1.21.1-52.1.10',
        ram: 512,
        javaPath: 'java',
        curseForgeAdditionalMods: lists.flatMap(({ data: [file] }) =>
          file
            ? [
                {
                  source: 'curseforge' as const,
                  projectId: file.modId ?? 0,
                  fileID: file.id,
                  slug: '',
                  modName: file.displayName,
                  fileName: file.fileName,
                },
              ]
            : [],
        ),
      },
    });
    // A Set drops repeats and keeps the order of first appearance: waiting, downloading,
    // downloading, complete becomes three entries. The comparison therefore does not depend on how
    // often progress is reported.
    return { answer, phases: [...new Set(phases)] };
  }, serverDirectory);
  expect(made).toMatchObject({ answer: { success: true }, phases: ['waiting', 'downloading', 'complete'] });
  const mods = ['deep-caves-1.4.0.jar', 'guarded-gates-0.9.jar'];
  // Comparing the names found with the full list makes a failure show which jar is absent, where a
  // plain true or false would not.
  expect(mods.filter((name) => existsSync(join(serverDirectory, 'mods', name)))).toEqual(mods);
});
