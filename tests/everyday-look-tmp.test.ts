/*
 * Opens the application and saves pictures of the shortcuts dialog at two window sizes, then of
 * the page with the Beta Channel switch after a click on it.
 */
import { expect, it } from 'vitest';
import { TestUser } from './application';
it('looks', async () => {
  const user = new TestUser();
  const { page } = await user.open({});
  await page.getByRole('heading', { name: /ocean/i }).waitFor();
  for (const [w, h] of [[1280, 800], [800, 600]] as const) {
    await page.setViewportSize({ width: w, height: h });
    await page.keyboard.press('Control+/');
    const dialog = page.getByRole('dialog', { name: 'Keyboard Shortcuts' });
    await dialog.waitFor();
    // Lets the dialog come to rest, so the picture does not catch it while it is opening.
    await page.waitForTimeout(400);
    await dialog.getByText('Switch tab by index').scrollIntoViewIfNeeded();
    // The width keeps the sizes apart: everyday-keys-1280.png and everyday-keys-800.png.
    await page.screenshot({ path: `/tmp/everyday-keys-${w}.png` });
    await dialog.getByText('Undo').scrollIntoViewIfNeeded();
    await page.screenshot({ path: `/tmp/everyday-keys2-${w}.png` });
    await page.keyboard.press('Escape');
  }
  await page.setViewportSize({ width: 1280, height: 800 });
  await page.keyboard.press('Control+,');
  await page.getByRole('switch', { name: 'Beta Channel' }).click();
  await page.waitForTimeout(400);
  await page.screenshot({ path: '/tmp/everyday-beta.png' });
  await user.leave();
  expect(1).toBe(1);
});
