/*
 * Chooses between a warning, a shield and nothing, from what other code has written to the version
 * selector store. An error about Java takes precedence over the Log4j protection, so the two icons
 * never appear together.
 */
import { ShieldCheck, TriangleAlert } from 'lucide-react';
import { useTranslation } from '../../../../locales/useTranslation';
import { useVersionSelectorStore } from '../../../../stores/useVersionSelectorStore';
import { Tooltip } from '../../../ui/Tooltip';

/**
 * An icon beside the version: the chosen Java cannot run it, or it is protected from the Log4j vulnerability.
 */
export function VersionMark() {
  const { t } = useTranslation('setup');
  const { isCheckingJavaCompatibility, javaCompatibilityError, isLog4jVulnerable } =
    useVersionSelectorStore();
  if (javaCompatibilityError) {
    // An error that is still stored during a new check may be outdated, so it is held back. The
    // shield does not take its place in the meantime.
    if (isCheckingJavaCompatibility) return null;
    return (
      <Tooltip
        text={
          <>
            <strong className="block">{t('setup.java.compatError')}</strong>
            {javaCompatibilityError}
          </>
        }
      >
        <TriangleAlert aria-label={t('setup.java.compatError')} className="size-4" />
      </Tooltip>
    );
  }
  // GameVersionChoice resets this flag whenever the type or version changes, so the shield
  // disappears until the host has answered.
  if (!isLog4jVulnerable) return null;
  return (
    <Tooltip
      text={
        <>
          <strong className="block">{t('setup.version.log4jProtected')}</strong>
          <span className="block">{t('setup.version.log4jDesc1')}</span>
          <span className="block">{t('setup.version.log4jDesc2')}</span>
          <span className="block">{t('setup.version.log4jDesc3')}</span>
        </>
      }
    >
      <ShieldCheck aria-label={t('setup.version.log4jProtected')} className="size-4 text-accent" />
    </Tooltip>
  );
}
