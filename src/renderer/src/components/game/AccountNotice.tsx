import { failureIn, useHostTexts } from '../../locales/useHostTexts';
import { useTranslation } from '../../locales/useTranslation';

interface Props {
  readonly problem: unknown;
  readonly isTitle?: boolean;
}

/** The player is signed in, but only until the application closes. */
export const isStillSignedIn = (problem: unknown): boolean =>
  failureIn(problem).code === 'minecraftSignInNotKept';

/**
 * The text or title of a notice about the Minecraft account. At the application's start it may appear before
 * the saved language is loaded, so it translates itself when it renders.
 */
export function AccountNotice({ problem, isTitle }: Props) {
  const { t } = useTranslation('common');
  const { failureText } = useHostTexts();
  if (!isTitle) return failureText(failureIn(problem));
  return t(`common.sidebar.${isStillSignedIn(problem) ? 'minecraftAccount' : 'minecraftAccountError'}`);
}
