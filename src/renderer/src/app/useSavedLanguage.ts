import { useEffect } from 'react';
import { useUserPreferencesSelector } from '../components/global-stores/useUserPreferencesGlobalStore';
import { i18n } from '../locales/i18n';

/** Keeps the texts in the language that the host has saved, from its first snapshot on. */
export function useSavedLanguage(): void {
  const language = useUserPreferencesSelector((preferences) => preferences.language);
  useEffect(() => {
    if (language && language !== i18n.language) void i18n.changeLanguage(language);
  }, [language]);
}
