import type { Stage } from '#shared/texts/stages';
import { t } from '../locales/i18n';
import { translateStage } from '../locales/useHostTexts';

/** The current step of long work, in the user's language. Components use `useHostTexts`. */
export const stageText = (stage: Stage): string => translateStage(stage, t);
