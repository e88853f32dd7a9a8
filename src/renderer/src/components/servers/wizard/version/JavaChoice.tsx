/*
 * Connects the wizard's Java choice to JavaCard, for the server types that are not of the Bedrock
 * edition.
 */
import { editionOf } from '#shared/rules/server-kinds';
import { useTranslation } from '../../../../locales/useTranslation';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { JavaCard } from './JavaCard';
import { useJavaChoice } from './useJavaChoice';

/** The Java of the new server. Bedrock servers need none. */
export function JavaChoice() {
  const isJavaEdition = useServerConfigStore(({ config }) => editionOf(config.serverType) !== 'bedrock');
  return isJavaEdition && <WizardJava />;
}

/**
 * Kept apart from JavaChoice so that useJavaChoice does not run for Bedrock servers, since a hook
 * cannot be called under a condition.
 */
function WizardJava() {
  const { t } = useTranslation('setup');
  return <JavaCard {...useJavaChoice()} solution={t('setup.world.javaCompatibilityPressHold')} />;
}
