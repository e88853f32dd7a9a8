/*
 * Checks that a second click at the same spot never removes a second row, first for friend
 * requests and then for installations. In both cases two rows are prepared, the upper one is
 * removed by clickTwice, and exactly one must remain. The requests are also counted in the
 * database, because the page alone could hide a wrong rejection.
 */
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { userIdOf } from '../sandbox/backend';
import { People } from './people';

let people: People;
beforeEach(() => {
  people = new People();
});
afterEach(() => people.leave());

/** Clicks the first button with this name, and again at the same place after its row would have moved. */
async function clickTwice(page: Page, name: string): Promise<void> {
  const {
    x = 0,
    y = 0,
    width = 0,
    height = 0,
  } = (await page.getByRole('button', { name, exact: true }).first().boundingBox()) ?? {};
  // The point is measured once, before the first click. Clicking through the locator again would
  // look up the next button and hit it wherever it is. A missing box gives zeros, and the wait for
  // the removed row then fails.
  const press = () => page.mouse.click(x + width / 2, y + height / 2);
  await press();
  await page.locator('li > [inert]').waitFor(); // the removed row keeps its place
  await page.waitForTimeout(500); // the application ignores a faster second click
  await press();
  await page.mouse.move(5, 5);
}

it('the second click of a double click does not hit the next row after a removal', async () => {
  const page = await people.open('Mara', 'Cove');
  // Each sender needs an account and a readable name before the request is inserted, because the
  // notification refers to both users by id.
  for (const name of ['Ilja', 'Oleg']) {
    const email = `${name.toLowerCase()}@example.org`;
    await people.cloud.accounts.open(email);
    await people.cloud.query('update users set username = $1 where id = $2', [name, userIdOf(email)]);
    await people.cloud.query(
      `insert into notifications (type, sender_id, receiver_id) values ('friends', $1, $2)`,
      [userIdOf(email), userIdOf('mara@example.org')],
    );
  }
  const requests = page.getByRole('button', { name: 'Reject', exact: true });
  await expect.poll(() => requests.count(), { timeout: 20_000 }).toBe(2);
  const left = () => people.cloud.query('select id from notifications');
  await clickTwice(page, 'Reject');
  await expect.poll(() => requests.count()).toBe(1);
  // Leaves time for a wrong second rejection to reach the database.
  await page.waitForTimeout(500);
  expect(await left()).toHaveLength(1);

  // Holds back the server file for a minute, so both installations are still under way when one is
  // cancelled.
  people.vendor?.behave({ route: 'GET /v1/objects/:id/server.jar', delayMs: 60_000 });
  const underWay = page.getByRole('article').filter({ hasText: 'Installing' });
  for (const count of [1, 2]) {
    await page.getByRole('button', { name: 'Create Server' }).last().click();
    await page.getByRole('menuitem', { name: 'Latest Vanilla Release' }).click();
    // Waiting for the count before the next round makes sure that both installations have really
    // begun.
    await expect.poll(() => underWay.count(), { timeout: 20_000 }).toBe(count);
  }
  await clickTwice(page, 'Cancel');
  await page.waitForTimeout(1500); // a wrong second cancellation would have started by now
  expect(await underWay.count()).toBe(1);
});
