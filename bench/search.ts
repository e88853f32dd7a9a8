import type { Page } from 'playwright-core';
import { StandIn } from '../sandbox/stand-in';
import { fabric } from '../sandbox/stand-ins/loaders';
import { TestUser } from '../tests/application';
import { OutsideWorld } from '../tests/outside-world';
import { type Figure, median } from './figure';
import { frameTime } from './frames';

const FOUND = 2000;
const RUNS = 3;

/** A catalogue that returns the same projects for any search. */
function largeCatalogue(): StandIn {
  // Everything is derived from the number, so a project looks the same on each request. Downloads
  // fall from 2000 for Mod 0 to 1 for Mod 1999.
  const hitOf = (number: number) => ({
    project_id: `Mod${number}`,
    slug: `mod-${number}`,
    title: `Mod ${number}`,
    description:
      'Adds lamps for every path, and doors that close by themselves when the sun goes down. '.repeat(2),
    author: 'lampmaker',
    project_type: 'mod',
    downloads: FOUND - number,
    categories: ['utility', 'fabric'],
    versions: ['1.21.1'],
    icon_url: null,
  });
  const versionOf = (project_id: string) => ({
    id: `${project_id}V1`,
    project_id,
    name: '1.0',
    version_number: '1.0',
    version_type: 'release',
    date_published: '2025-05-01T12:00:00Z',
    game_versions: ['1.20.1', '1.21.1', '1.21.4'],
    loaders: ['fabric', 'quilt'],
    dependencies: [],
    files: [{ url: 'http://127.0.0.1/none.jar', filename: 'none.jar', primary: true, size: 1, hashes: {} }],
  });
  return new StandIn(
    'large catalogue',
    {
      'GET /v2/search': ({ query }) => {
        const [offset, limit] = [Number(query.get('offset')), Number(query.get('limit'))];
        // The last page may be shorter: offset 1990 with limit 20 gives 10 hits. An offset beyond
        // the end gives an empty list, because a negative length counts as 0.
        const hits = Array.from({ length: Math.min(limit, FOUND - offset) }, (_, index) =>
          hitOf(offset + index),
        );
        return { json: { hits, offset, limit, total_hits: FOUND } };
      },
      'GET /v2/project/:id/version': (_request, { id = '' }) => ({ json: [versionOf(id)] }),
    },
    (url) => ({ modrinth: url }),
  );
}

/** Opens every page of the results and returns, scrolling each to its end. */
async function openAllPages(page: Page): Promise<void> {
  // Scroll gestures are a command of the browser's own protocol, which needs this session. The
  // browser performs them like those of a user, over several frames.
  const client = await page.context().newCDPSession(page);
  // Goes forward to the last page and then back to the first one, so each call starts where the
  // previous one did.
  for (const turn of ['Go to next page', 'Go to previous page']) {
    const button = page.getByRole('button', { name: turn });
    for (;;) {
      // A negative distance scrolls down. The gesture comes before the check of the button, so the
      // last page is scrolled too.
      await client.send('Input.synthesizeScrollGesture', { x: 400, y: 300, yDistance: -1200, speed: 6000 });
      if (await button.isDisabled()) break; // only now does the page show the result of the last click
      await button.click();
    }
  }
}

export async function benchSearch(): Promise<readonly Figure[]> {
  const user = new TestUser();
  const world = await OutsideWorld.start(user, [fabric(), largeCatalogue()]);
  try {
    const { application, page } = await user.open({ env: world.env });
    await page.setViewportSize({ width: 800, height: 600 }); // small enough that each page scrolls
    const button = (name: string) => page.getByRole('button', { name, exact: true });
    await button('Custom Server Setup').click();
    await page.getByRole('radio', { checked: true }).focus();
    const wanted = page.getByRole('radio', { name: /^Fabric/ });
    // Moves the choice with the keyboard, one option at a time, until Fabric is selected.
    while (!(await wanted.isChecked())) await page.keyboard.press('ArrowRight');
    await button('Next').click();
    await button('Add mods').click();
    // The first project of the catalogue shows that the results have arrived.
    await button('Mod 0').waitFor();

    await openAllPages(page); // warm-up: the pages are downloaded
    const [idle, paging]: [number[], number[]] = [[], []];
    for (let run = 0; run < RUNS; run++) {
      // The timer gets two seconds without any action, which shows what a frame costs on this
      // machine anyway.
      idle.push(await frameTime(page, () => page.waitForTimeout(2000)));
      paging.push(await frameTime(page, () => openAllPages(page)));
    }
    application.process.kill('SIGTERM'); // the application also ends its servers
    await application.exited;
    return [
      {
        name: `A frame while the pages of ${FOUND} found mods scroll by`,
        value: median(paging),
        unit: 'ms',
        yardstick: 'while nothing moves',
        yardstickValue: median(idle),
        limit: 17,
      },
    ];
  } finally {
    await user.leave();
    await world.stop();
  }
}
