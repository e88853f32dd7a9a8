/*
 * Presents the tunnel types as radio cards, split into main and advanced ones. `kindObstacle`
 * decides for each type whether something stands in its way, and the result determines both where
 * the type appears and which explanation it gets. Main types that are full leave the cards and are
 * listed in a section with ways to make room, whereas other obstacles only disable the card. The
 * selection itself belongs to the caller.
 */
import { ChevronDown, ChevronUp, ExternalLink, Link, TriangleAlert } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import type { TunnelType } from '#shared/types/tunnels';
import { useTranslation } from '../../../locales/useTranslation';
import { Badge } from '../../ui/Badge';
import { Button } from '../../ui/Button';
import { CardRadioGroup, type CardRadioOption } from '../../ui/CardRadioGroup';
import { openPlayitPage } from '../account/playit-pages';
import type { PlayitLimits } from '../limits/playit-limits';
import { ADVANCED_KINDS, kindObstacle, MAIN_KINDS } from './kind-choices';

/**
 * `name` and `badges` are parts of translation keys: 'raw-tcp' reads `options.rawTcp.label` and
 * `badges.tcp`. `as const` keeps them literal, so the assembled keys stay typed.
 */
const TEXTS = {
  'minecraft-java': { name: 'java', badges: ['java'] },
  nethernet: { name: 'nethernet', badges: ['nethernet', 'experimental', 'premium'] },
  'mc-simple-voice-chat': { name: 'voice', badges: ['voice'] },
  'minecraft-bedrock': { name: 'rawUdp', badges: ['rawUdp'] },
  'raw-tcp': { name: 'rawTcp', badges: ['tcp', 'premium'] },
  'raw-tcp-udp': { name: 'rawTcpUdp', badges: ['tcpUdp', 'premium'] },
} as const satisfies Record<TunnelType, unknown>;

interface Props {
  readonly kind: TunnelType;
  readonly onChange: (kind: TunnelType) => void;
  readonly limits: PlayitLimits;
  readonly isBedrockServer: boolean;
  readonly onLinkExisting: () => void;
}

/** The types of tunnels to choose from. Common ones whose limit is reached stand below the ways to make room. */
export function KindChoice({ kind, onChange, limits, isBedrockServer, onLinkExisting }: Props) {
  const { t } = useTranslation('dashboard');
  const [isExpanded, setIsExpanded] = useState(false);
  const { tcp, udp, bothAtLimit, hasPremium } = limits;
  const isAdvanced = ADVANCED_KINDS.some((each) => each === kind);
  // A selected advanced type forces the group open, and the toggle is disabled meanwhile, so the
  // selection can't be hidden. If the user never expanded the group, choosing a main type folds it
  // again.
  const showsAdvanced = isExpanded || isAdvanced;
  const Chevron = showsAdvanced ? ChevronUp : ChevronDown;

  const badgesOf = (each: TunnelType) =>
    TEXTS[each].badges.map((badge) => <Badge key={badge}>{t(`tunnels.typeDialog.badges.${badge}`)}</Badge>);
  // The order of the checks matters. 'raw-tcp-udp' needs both maximums, Java without a paid plan
  // gets its own text, and Java with one shares the text of 'raw-tcp'. What remains counts against
  // UDP: voice chat with a paid plan and a maximum of 4 gives `udpAllUsedTooltip` with 4.
  const fullText = (each: TunnelType): string => {
    const options = 'tunnels.typeDialog.options';
    if (each === 'raw-tcp-udp') {
      return t(`${options}.rawTcpUdp.maxTooltip`, { tcpMax: tcp.max, udpMax: udp.max });
    }
    // Users with a paid plan need no hint to upgrade.
    if (each === 'minecraft-java' && !hasPremium) return t(`${options}.java.maxTooltip`, { max: tcp.max });
    if (each === 'minecraft-java' || each === 'raw-tcp') {
      return t(`${options}.rawTcp.maxTooltip`, { max: tcp.max });
    }
    return t(`${options}.${hasPremium ? 'udpAllUsedTooltip' : 'udpMaxTooltip'}`, { max: udp.max });
  };
  const reasonOf = (each: TunnelType): string | undefined => {
    const obstacle = kindObstacle(each, limits, isBedrockServer);
    if (obstacle === 'bedrockServer') return t('tunnels.typeDialog.options.nethernet.bedrockTooltip');
    if (obstacle === 'premium') return t('tunnels.typeDialog.options.premiumRequired');
    // No obstacle yields undefined, which `optionOf` takes as available.
    return obstacle && fullText(each);
  };
  // The reason alone decides whether a card is disabled, so a disabled card comes with an
  // explanation.
  const optionOf = (each: TunnelType): CardRadioOption<TunnelType> => {
    const reason = reasonOf(each);
    return {
      value: each,
      label: t(`tunnels.typeDialog.options.${TEXTS[each].name}.label`),
      description: (
        <>
          {t(`tunnels.typeDialog.options.${TEXTS[each].name}.desc`)}
          {each === 'nethernet' && (
            <span className="block text-starting">{t('tunnels.typeDialog.options.nethernet.warning')}</span>
          )}
        </>
      ),
      end: badgesOf(each),
      disabled: reason !== undefined,
      reason,
    };
  };
  // Only the 'full' obstacle counts. A type blocked by the plan or by a Bedrock server keeps its
  // card.
  const isFull = (each: TunnelType) => kindObstacle(each, limits, isBedrockServer) === 'full';
  // Advanced types are left out: when full, they stay in their own group as disabled cards.
  const full = MAIN_KINDS.filter(isFull);
  // Undefined if no main type is full, in which case the whole section is dropped. Otherwise its
  // text speaks for the section, unless both limits are reached and the joint notice replaces it.
  const [firstFull] = full;
  // An empty list renders nothing instead of an empty group. Both groups receive the same `kind`,
  // so choosing in one clears the other.
  const groupOf = (kinds: readonly TunnelType[]): ReactNode =>
    kinds.length > 0 && (
      <CardRadioGroup
        label={t('tunnels.typeDialog.addTitle')}
        value={kind}
        onValueChange={onChange}
        options={kinds.map(optionOf)}
      />
    );
  const fullKinds = firstFull && (
    <section className="rounded-xl border border-line-strong">
      <div className="flex flex-col gap-2.5 border-b p-3.5">
        <p role="status" className="flex items-start gap-3">
          <TriangleAlert className="mt-0.5 size-4 shrink-0 text-starting" aria-hidden />
          {bothAtLimit
            ? t('tunnels.typeDialog.bothDisabledNotice', { tcpMax: tcp.max, udpMax: udp.max })
            : fullText(firstFull)}
        </p>
        <div className="flex flex-wrap gap-2 pl-7">
          <Button variant="soft" size="small" onClick={onLinkExisting}>
            <Link aria-hidden />
            {t('tunnels.typeDialog.tabs.linkExisting')}
          </Button>
          {!hasPremium && (
            <Button size="small" onClick={() => openPlayitPage('account')}>
              {t('tunnels.upgrade.getPremium')}
              <ExternalLink aria-hidden />
            </Button>
          )}
        </div>
      </div>
      <ul className="py-1 text-muted">
        {full.map((each) => (
          <li key={each} className="flex h-9 items-center gap-1 px-3.5">
            <span className="min-w-0 flex-1 truncate">
              {t(`tunnels.typeDialog.options.${TEXTS[each].name}.label`)}
            </span>
            {badgesOf(each)}
          </li>
        ))}
      </ul>
    </section>
  );

  // The section of full types comes first when both limits are reached, and below the available
  // cards otherwise.
  return (
    <div className="flex flex-col gap-3">
      {bothAtLimit && fullKinds}
      {groupOf(MAIN_KINDS.filter((each) => !isFull(each)))}
      {!bothAtLimit && fullKinds}
      <Button
        variant="quiet"
        className="-ml-3 self-start"
        aria-expanded={showsAdvanced}
        disabled={isAdvanced}
        onClick={() => setIsExpanded(!showsAdvanced)}
      >
        {t('tunnels.typeDialog.advanced')}
        <Chevron aria-hidden />
      </Button>
      {showsAdvanced && groupOf(ADVANCED_KINDS)}
    </div>
  );
}
