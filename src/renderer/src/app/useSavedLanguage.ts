import { useEffect } from 'react';
import { changeLanguage } from '../locales/i18n';
import { useTranslation } from '../locales/useTranslation';
import { useUserPreferencesSelector } from '../stores/useUserPreferencesGlobalStore';

/** Puts the texts into the language that the host has saved, from its first snapshot on, and tells the page. */
export function useSavedLanguage(): void {
  const saved = useUserPreferencesSelector((preferences) => preferences.language);
  useEffect(() => {
    if (saved) void changeLanguage(saved);
  }, [saved]);

  const { language } = useTranslation();
  useEffect(() => {
    document.documentElement.lang = language;
  }, [language]);
}
