import { useTranslation as useLibrary } from 'react-i18next';
import type { Lookup, Namespace } from './keys';

/** The texts of a screen: from its namespaces, in their order, then from `common`. */
export function useTranslation<const Name extends Namespace = 'common'>(namespaces?: Name | readonly Name[]) {
  const { t, i18n } = useLibrary(namespaces as 'common');
  return { t: t as unknown as Lookup<Name>, language: i18n.language };
}
