/*
 * Offers the runtimes in a dropdown, each with badges for its origin and fit. An option is
 * identified by its path, and the path that comes back from the dropdown is turned into the whole
 * runtime again before the caller gets it.
 */
import { TriangleAlert } from 'lucide-react';
import { COMPATIBLE_JAVA_VERSIONS } from '#shared/rules/java-compatibility';
import { useTranslation } from '../../../../locales/useTranslation';
import { Badge } from '../../../ui/Badge';
import { Select } from '../../../ui/Select';
import { isWithin, type NeededJava, type OfferedJava } from './java-rules';

interface BadgeProps {
  readonly java: OfferedJava;
  /** The Java versions that the server supports, if known. */
  readonly needs?: NeededJava;
}

/** The origin of a runtime, and whether it fits. */
function JavaBadge({ java, needs }: BadgeProps) {
  const { t } = useTranslation('setup');
  // At most one badge appears: the origin goes first, then a major version that is not among the
  // compatible ones, then the fit with needs. A known version outside the needed range therefore
  // gets no badge. The 32-bit warning is independent and can stand beside each of them.
  const { isQuorlJava, is32Bit, majorVersion } = java;
  return (
    <>
      {isQuorlJava ? (
        <Badge tone="accent" truncates>
          {t('setup.javaBadge.quorlProvided')}
        </Badge>
      ) : !COMPATIBLE_JAVA_VERSIONS.includes(majorVersion) ? (
        <Badge tone="danger">{t('setup.javaBadge.javaVersion', { version: majorVersion })}</Badge>
      ) : (
        isWithin(majorVersion, needs) && (
          <Badge tone="online" truncates>
            {t('setup.javaBadge.compatible')}
          </Badge>
        )
      )}
      {is32Bit && (
        <span title={t('setup.javaBadge.threeBitWarning')} className="shrink-0 text-starting">
          <TriangleAlert aria-label={t('setup.javaBadge.threeBitWarning')} className="size-4" />
        </span>
      )}
    </>
  );
}

interface Props {
  /** Undefined while loading. */
  readonly javas: readonly OfferedJava[] | undefined;
  readonly needs?: NeededJava;
  /**
   * May name a runtime that is not in the list, such as one picked by hand.
   */
  readonly selectedPath: string;
  readonly onValueChange: (java: OfferedJava) => void;
  readonly disabled?: boolean;
  /** Shown when the selected runtime is not in the list. */
  readonly placeholder?: string;
}

/** Chooses one of the available runtimes. */
export function JavaSelect(props: Props) {
  const { javas, needs, selectedPath, onValueChange, disabled, placeholder } = props;
  const { t } = useTranslation('setup');
  // A selected path without an entry is passed on as undefined, so the placeholder appears instead
  // of a value that has no option. While the runtimes are loading, the dropdown is disabled and
  // has no options.
  return (
    <Select
      label={t('setup.java.dropdown.availableInstallations')}
      disabled={disabled || !javas}
      placeholder={
        javas ? (placeholder ?? t('setup.java.dropdown.noSelection')) : t('setup.java.dropdown.loading')
      }
      options={(javas ?? []).map((java) => ({
        value: java.path,
        label: t('setup.javaBadge.javaVersion', { version: java.version }),
        end: <JavaBadge java={java} needs={needs} />,
      }))}
      value={javas?.some(({ path }) => path === selectedPath) ? selectedPath : undefined}
      onValueChange={(path) => {
        // The dropdown knows only the path, but callers also need details such as the major
        // version.
        const java = javas?.find((candidate) => candidate.path === path);
        if (java) onValueChange(java);
      }}
    />
  );
}
