import { afterAll, expect, it } from 'vitest';
import { TestUser } from './application';

const user = new TestUser();
afterAll(() => user.leave());

it('falls over the window in the themes of a season and on a birthday, and is never in the way', async () => {
  const { page } = await user.open();
  const settings = page.getByRole('button', { name: 'Settings' });
  const overlay = page.locator('#root > [aria-hidden].fixed');
  const celebrate = (type: string) =>
    page.evaluate((type) => {
      dispatchEvent(new CustomEvent('QUORL_EASTER_EGG', { detail: { type } }));
    }, type);
  await settings.waitFor();
  await celebrate('nothing known');
  expect(await overlay.count()).toBe(0);

  await celebrate('birthday');
  await overlay.locator('canvas').waitFor();
  await page.evaluate(() => localStorage.setItem('vezorivarive-seasonal-themes-unlocked', '1'));
  await settings.click();
  expect(await overlay.locator('canvas').count()).toBe(1);
  await page.getByRole('radio', { name: 'Christmas Dark' }).click();
  await page.getByRole('button', { name: 'Save Settings' }).click();
  await expect.poll(() => overlay.locator('svg').count()).toBe(22);
  await overlay.locator('canvas').waitFor({ state: 'detached' });

  await page.emulateMedia({ reducedMotion: 'reduce' });
  await expect.poll(() => overlay.locator('svg').count()).toBe(0);
  await celebrate('birthday');
  await page.waitForTimeout(200);
  expect(await overlay.locator('canvas').count()).toBe(0);
});
