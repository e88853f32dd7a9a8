import { failureIn, useHostTexts } from '../../locales/useHostTexts';
import { useTranslation } from '../../locales/useTranslation';

/**
 * The title of a notice about the game account, or with a problem its text. At the start of the application it may come
 * before the language that the user has saved, and follows that.
 */
export function AccountNotice({ problem }: { readonly problem?: unknown }) {
  const { t } = useTranslation('common');
  const { failureText } = useHostTexts();
  return problem === undefined ? t('common.sidebar.minecraftAccountError') : failureText(failureIn(problem));
}
