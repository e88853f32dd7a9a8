import type { ServerErrorDescription } from '#shared/types/server-error-info';
import { useTranslation } from '../../../locales/useTranslation';

/*
 * The host speaks English. What the tables know of its texts is shown in the user's language, the rest as it is.
 */

/** What a step is called, or does at this moment. */
export function useStageTexts(): (text: string) => string {
  const { t } = useTranslation('setup');
  return (text) => t(`serverStartup.stages.${text}`, { defaultValue: text });
}

/** Why a creation has failed. */
export function useCauseTexts(): (cause: ServerErrorDescription) => { title: string; description: string } {
  const { t } = useTranslation('setup');
  return ({ category, title, description }) => ({
    title: t(`serverStartup.causes.${category}.title`, { defaultValue: title }),
    description: t(`serverStartup.causes.${category}.description`, { defaultValue: description }),
  });
}
