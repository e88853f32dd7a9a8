import quorlLogo from '../../../../../../resources/icon.png';
import HalloweenLogo from '../../../../../../resources/icons/halloween.png';
import XmasLogo from '../../../../../../resources/icons/xmas.png';
import { getSeasonalIconVariant } from './seasons';
import type { Theme } from './themes';

const LOGOS = { default: quorlLogo, halloween: HalloweenLogo, xmas: XmasLogo } as const;

/** The product's logo in its seasonal form, also used for servers without an icon. */
export const seasonalLogo = (theme: Theme): string => LOGOS[getSeasonalIconVariant(theme)];
