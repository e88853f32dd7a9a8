import type { ReactElement } from 'react';
import { failureText } from '../../lib/failure-text';
import { t } from '../../locales/i18n';
import { failureIn, useHostTexts } from '../../locales/useHostTexts';
import { useTranslation } from '../../locales/useTranslation';

interface Props {
  readonly problem: unknown;
  readonly isTitle?: boolean;
  /** The current text, for the log of toasts, which cannot render the notice. */
  readonly children: string;
}

/** The player is signed in, but only until the application closes. */
export const isStillSignedIn = (problem: unknown): boolean =>
  failureIn(problem).code === 'minecraftSignInNotKept';

const titleKey = (problem: unknown) =>
  `common.sidebar.${isStillSignedIn(problem) ? 'minecraftAccount' : 'minecraftAccountError'}` as const;

/** The title or text of a notice, as an element that follows the language. */
export const accountNotice = (problem: unknown, isTitle = false): ReactElement => (
  <AccountNotice problem={problem} isTitle={isTitle}>
    {isTitle ? t(titleKey(problem)) : failureText(problem)}
  </AccountNotice>
);

/**
 * The text or title of a notice about the Minecraft account. At the application's start it may appear before
 * the saved language is loaded, so it translates itself when it renders.
 */
function AccountNotice({ problem, isTitle }: Props) {
  const { t } = useTranslation('common');
  const { failureText } = useHostTexts();
  if (!isTitle) return failureText(failureIn(problem));
  return t(titleKey(problem));
}
