// Takes new screenshots for the README: `npm run pictures`. The servers in them run with the stand-ins.
import { PopulatedHome } from '../tests/populated-home';

/**
 * Drives one populated application through a fixed scene and saves two pictures,
 * docs/dashboard.png and then docs/home.png. The scenes build on each other: the server that is
 * started and joined by three players for the first picture must show 3/12 on its card in the
 * second. Between the steps the script waits for visible text, so a picture is taken only once the
 * page has reached the state it needs.
 */
const home = new PopulatedHome();
try {
  await home.start();
  const page = await home.open();
  await home.signIn(page);
  await home.addServers(page);
  await page.emulateMedia({ reducedMotion: 'reduce' });
  const button = (name) => page.getByRole('button', { name, exact: true });

  /** Takes a screenshot without toasts and without the folder of this computer's servers. */
  const take = async (name) => {
    // Changes the text nodes in place, so the elements around them stay; in each node the first
    // occurrence of the folder is replaced.
    await page.evaluate((folder) => {
      for (const toasts of document.querySelectorAll('[data-sonner-toaster]')) toasts.style.display = 'none';
      const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
      while (texts.nextNode()) {
        texts.currentNode.textContent = texts.currentNode.textContent.replace(folder, '/home/mara');
      }
    }, home.folder);
    // Otherwise the button clicked last could be drawn as hovered.
    await page.mouse.move(0, 0);
    await page.screenshot({ path: `docs/${name}.png` });
  };

  await page.getByRole('article').getByRole('button', { name: 'Lantern Cove', exact: true }).press('Enter');
  await page.getByRole('heading', { name: 'Server Performance' }).waitFor();
  await button('Start').click();
  await button('Stop').waitFor();
  await button('Console').click();
  const line = page.getByPlaceholder('Type a command...');
  for (const name of ['Mara', 'Ilja', 'Oleg']) {
    await line.fill(`join ${name}`);
    await line.press('Enter');
    await page.getByRole('log').getByText(`${name} joined the game`).waitFor();
  }
  await line.fill('say The boat to the lighthouse leaves at eight');
  await line.press('Enter');
  await page.getByRole('log').getByText('lighthouse').waitFor();
  // Takes the focus from the command field, which would otherwise be drawn as focused.
  await page.evaluate(() => document.activeElement.blur());
  await take('dashboard');

  await button('Home').click();
  const card = (name) => page.getByRole('article').filter({ hasText: name });
  await card('Lantern Cove').getByText('3/12').waitFor();
  await card('Quiet Hills').getByRole('button', { name: 'Start' }).click();
  await card('Quiet Hills').getByText('Online').waitFor();
  await take('home');
} finally {
  await home.leave();
}
