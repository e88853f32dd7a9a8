import { type Stage, withProgress } from '#shared/texts/stages';
import { t } from '../locales/i18n';

/** What long work does at this moment, in the user's language. Screens use `useHostTexts`. */
export const stageText = ({ code, values, progress }: Stage): string =>
  withProgress(t(`stages:${code}`, { defaultValue: code, ...values }), progress);
