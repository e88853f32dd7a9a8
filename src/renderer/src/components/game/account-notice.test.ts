/*
 * Passes account states with a failure to `onMinecraftAccounts` and reads the resulting toasts
 * back from sonner. Titles and descriptions are elements that translate themselves, so the tests
 * render them to markup before they compare the text.
 */
import { isValidElement } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import { toast } from 'sonner';
import { expect, it } from 'vitest';
import { newToastLines } from '../../lib/toast-log';
import { changeLanguage, textsReady } from '../../locales/i18n';
import { onMinecraftAccounts } from './minecraft-accounts';

// The first failure leaves the player signed in, so it gets the neutral title and a mere warning.
it.each([
  ['minecraftSignInNotKept', 'warning', 'Minecraft Account'],
  ['minecraftSignedOut', 'error', 'Minecraft Account Error'],
] as const)('%s is shown as a %s', async (code, type, text) => {
  await textsReady;
  const failure = { code, values: {} };
  const state = { accounts: [], activeAccountId: null, activeAccountValid: true, authState: 'idle' } as const;
  onMinecraftAccounts({ ...state, lastError: code, failure });
  const notice = toast.getToasts().find((shown) => 'type' in shown && shown.type === type);
  const title = notice && 'title' in notice && notice.title;
  expect(isValidElement(title) && renderToStaticMarkup(title)).toBe(text);
});

it('a notice shown before the saved language is loaded changes to that language', async () => {
  await textsReady;
  onMinecraftAccounts({
    accounts: [],
    activeAccountId: null,
    activeAccountValid: false,
    authState: 'error',
    lastError: 'Account signed out of Microsoft',
    failure: { code: 'minecraftSignInMissing', values: {} },
  });
  const [notice] = toast.getToasts();
  const description = notice && 'description' in notice && notice.description;
  if (!isValidElement(description)) throw new Error('There is no notice');
  expect(renderToStaticMarkup(description)).toBe('Account signed out of Microsoft');
  // The log gets the element unrendered, so this text must come from its `children`.
  expect(newToastLines([{ id: 1, description }], new Map()).lines).toEqual([
    '[Toast INFO] Account signed out of Microsoft',
  ]);
  await changeLanguage('es');
  // The same element is rendered again, without a new toast: its text is looked up at each render.
  expect(renderToStaticMarkup(description)).toContain('sesión de Microsoft');
});
