import { useEffect } from 'react';
import { changeLanguage } from '../locales/i18n';
import { useTranslation } from '../locales/useTranslation';
import { useUserPreferencesSelector } from '../stores/useUserPreferencesGlobalStore';

/** Applies the language saved by the host, and sets the page's language attribute. */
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
