/*
 * Checks that toasts leave the controls of the window free, with and without an open dialog and at
 * two window sizes, and that they last as long as they should. `coveredButtons` measures the
 * overlap in the page, and the test polls it until the list is empty, since toasts and layout may
 * still be moving. A short notice comes first, then a lasting one that has to survive the closing
 * of the dialog.
 */
import type { Locator } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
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

/** The buttons covered by a toast: those of the open dialog or, without one, all. */
const coveredButtons = (notice: Locator) =>
  notice.evaluate((element) => {
    // This function runs inside the page, so it can use the element and the document but no
    // variables of the test.
    const over = element.getBoundingClientRect();
    const place = document.querySelector('[data-dialog]') ?? document.body;
    return [...place.querySelectorAll('button, input')]
      .filter((button) => {
        const { left, right, top, bottom } = button.getBoundingClientRect();
        // Two rectangles overlap if each begins before the other ends, in both directions.
        // Touching edges do not count: a button that ends at 500 is free of a toast that begins at
        // 500. The name refers to depth, not to height.
        const isBelow = left < over.right && over.left < right && top < over.bottom && over.top < bottom;
        // The buttons of the toast itself lie within its area and are left out.
        return isBelow && !element.contains(button);
      })
      .map((button) => button.getAttribute('aria-label') ?? button.textContent);
  });

it('places toasts beside the buttons of a dialog, and closes them under a resting pointer', async () => {
  const { page } = await user.open({ env: world.env });
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await button('Custom Server Setup').click();
  await page.getByRole('radio', { checked: true }).focus();
  const wanted = page.getByRole('radio', { name: /^Forge/ });
  // The arrow key moves the choice within the group, starting from the checked option focused
  // above, until Forge is reached.
  while (!(await wanted.isChecked())) await page.keyboard.press('ArrowRight');
  await button('Next').click();
  await button('Add mods').click();
  await button('Deep Caves').click();
  await button('Add mod').click();

  const notice = page.locator('[data-sonner-toast]', { hasText: 'Deep Caves added' });
  await notice.waitFor();
  await expect.poll(() => coveredButtons(notice)).toEqual([]);
  // The list has loaded again, because the added mod limits the game version.
  const added = page.getByRole('button', { name: 'Deep Caves', exact: true, description: 'Added' });
  // Reloading the list must not lose the keyboard focus, which belongs on the card that was just
  // added.
  await expect.poll(() => added.evaluate((card) => card === document.activeElement)).toBe(true);
  // The pointer stays on the toast, which must close within the time below all the same.
  await notice.hover();
  await notice.waitFor({ state: 'detached', timeout: 8000 });

  // A toast that lasts, with a longer text.
  await button('Crooked Tower').click();
  await button('Add mod').click();
  await button('Open browser').click();
  const lasting = page.locator('[data-sonner-toast]', { hasText: 'Another file came from CurseForge' });
  await lasting.waitFor();
  const expectNothingCovered = async () => {
    for (const [width, height] of [
      [800, 600],
      [1280, 800],
    ] as const) {
      await page.setViewportSize({ width, height });
      await expect.poll(() => coveredButtons(lasting), { message: `at ${width}×${height}` }).toEqual([]);
    }
  };
  await expectNothingCovered();
  // The toast must stay the same element: a new one would start its time again.
  const shown = await lasting.elementHandle();
  await button('Done').click();
  await page.locator('[data-dialog]').waitFor({ state: 'detached' });
  // The handle belongs to one element, so this is false if the toast was replaced, even by one
  // with the same text.
  expect(await shown?.evaluate((element) => element.isConnected)).toBe(true);
  // Now that the dialog is gone, the buttons of the whole page are compared.
  await expectNothingCovered();
  await lasting.getByRole('button', { name: 'Cancel' }).click();
  await lasting.waitFor({ state: 'detached' });
});
