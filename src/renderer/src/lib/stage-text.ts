import { type Stage, withProgress } from '#shared/texts/stages';
import { t } from '../locales/i18n';

/** The current step of long work, in the user's language. Components use `useHostTexts`. */
export const stageText = ({ code, values, progress }: Stage): string =>
  withProgress(t(`stages:${code}`, { defaultValue: code, ...values }), progress);
