/*
 * Checks two decorations of the window, a promotion clip and particle effects, and that both give
 * way when the user prefers reduced motion. Both tests use one page that is opened once, so their
 * order matters. The first puts the motion preference back to normal at its end, because the
 * second needs particles to appear.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { TestUser } from './application';

const user = new TestUser();
let page: Page;
beforeAll(async () => {
  ({ page } = await user.open());
});
afterAll(() => user.leave());

it('plays the clip of the promotion once in the colours of the theme, then shows its picture', async () => {
  const clip = page.locator('video');
  // Gives false until the clip has moved past its first frame, then the address of its source. The
  // poll below thus checks in one step that the clip plays and that it is the right file.
  const isPlaying = (video: HTMLVideoElement) => video.currentTime > 0 && video.currentSrc;
  await expect.poll(() => clip.evaluate(isPlaying), { timeout: 20_000 }).toContain('/quorl-');
  await clip.evaluate((video: HTMLVideoElement) => {
    // At 16 times the speed, a clip of 16 seconds ends after one second, well inside the limit of
    // the next poll.
    video.playbackRate = 16;
  });
  const opacity = () => clip.evaluate((video) => getComputedStyle(video).opacity);
  // After its end the clip stays in the page but is fully transparent. Only the reduced motion set
  // below removes the element, which is why the next check counts elements instead.
  await expect.poll(opacity, { timeout: 10_000 }).toBe('0');
  await page.emulateMedia({ reducedMotion: 'reduce' });
  await expect.poll(() => clip.count()).toBe(0);
  await page.emulateMedia({ reducedMotion: 'no-preference' });
});

it('shows particles in seasonal themes and on birthdays, without blocking the window', async () => {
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
  // Playwright clicks only where the target itself would receive the click, so this fails if the
  // overlay catches the pointer.
  await settings.click();
  expect(await overlay.locator('canvas').count()).toBe(1);
  await page.getByRole('radio', { name: 'Christmas Dark' }).click();
  await page.getByRole('button', { name: 'Save Settings' }).click();
  // Choosing the theme replaces the birthday canvas with 22 drawn particles.
  await expect.poll(() => overlay.locator('svg').count()).toBe(22);
  await overlay.locator('canvas').waitFor({ state: 'detached' });

  await page.emulateMedia({ reducedMotion: 'reduce' });
  await expect.poll(() => overlay.locator('svg').count()).toBe(0);
  await celebrate('birthday');
  // An absence cannot be waited for, so this gives a wrong canvas time to appear before the count.
  await page.waitForTimeout(200);
  expect(await overlay.locator('canvas').count()).toBe(0);
});
