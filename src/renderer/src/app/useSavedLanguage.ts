import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { useUserPreferencesSelector } from '../components/global-stores/useUserPreferencesGlobalStore';
import { i18n } from '../locales/i18n';

/** Puts the texts into the language that the host has saved, from its first snapshot on, and tells the page. */
export function useSavedLanguage(): void {
  const saved = useUserPreferencesSelector((preferences) => preferences.language);
  useEffect(() => {
    if (saved) void i18n.changeLanguage(saved);
  }, [saved]);

  const { language } = useTranslation().i18n;
  useEffect(() => {
    document.documentElement.lang = language;
  }, [language]);
}
