import { failureIn, useHostTexts } from '../../locales/useHostTexts';
import { useTranslation } from '../../locales/useTranslation';

interface Props {
  readonly problem: unknown;
  readonly isTitle?: boolean;
}

/** The player is signed in, and only has to know for how long. */
export const isSignedInAllTheSame = (problem: unknown): boolean =>
  failureIn(problem).code === 'minecraftSignInNotKept';

/**
 * The text of a notice about the game account, or its title. At the start of the application it may come
 * before the language that the user has saved, and follows that.
 */
export function AccountNotice({ problem, isTitle }: Props) {
  const { t } = useTranslation('common');
  const { failureText } = useHostTexts();
  if (!isTitle) return failureText(failureIn(problem));
  return t(`common.sidebar.${isSignedInAllTheSame(problem) ? 'minecraftAccount' : 'minecraftAccountError'}`);
}
