import type { AdEventMessage, AdId, AdKind, ScreenId } from '#shared/types/contract/app/engagement';

const SCREEN_IDS: readonly ScreenId[] = [
  'home',
  'server_dashboard',
  'server_search',
  'setup_wizard',
  'server_startup',
];
/** The screens that have a slot for the application's own features. */
const AD_SCREENS: readonly ScreenId[] = ['home', 'server_dashboard'];
const AD_IDS: readonly AdId[] = ['multihost', 'premium'];
const AD_KINDS: readonly AdKind[] = ['video', 'image'];
const INPUT_METHODS = ['pointer', 'keyboard'] as const;

/** The page collects inputs for at most this long before it sends them. */
export const INPUT_MAX_AGO_MS = 2000;

export const isAdScreen = (screen: ScreenId): boolean => AD_SCREENS.includes(screen);

const oneOf = <Value>(values: readonly Value[], value: unknown): Value | undefined =>
  values.find((candidate) => candidate === value);

const fieldsOf = (payload: unknown): Readonly<Record<string, unknown>> =>
  typeof payload === 'object' && payload !== null ? (payload as Readonly<Record<string, unknown>>) : {};

/**
 * Each parser returns the known fields of a message, or undefined when the message is invalid. Other fields
 * are dropped.
 */

export function parseScreenMessage(payload: unknown): { readonly screen: ScreenId | null } | undefined {
  const { screen } = fieldsOf(payload);
  const screenId = screen === null ? null : oneOf(SCREEN_IDS, screen);
  return screenId === undefined ? undefined : { screen: screenId };
}

export function parseInputMessage(payload: unknown): { readonly agoMs: number } | undefined {
  const { agoMs } = fieldsOf(payload);
  if (typeof agoMs !== 'number' || !Number.isFinite(agoMs)) return undefined;
  return { agoMs: Math.min(INPUT_MAX_AGO_MS, Math.max(0, agoMs)) };
}

/** When the page does not report its focus, the window counts as focused. */
export function parseVisibilityMessage(
  payload: unknown,
): { readonly visible: boolean; readonly focused: boolean } | undefined {
  const { visible, focused } = fieldsOf(payload);
  return typeof visible === 'boolean' ? { visible, focused: focused !== false } : undefined;
}

export function parseAdMessage(payload: unknown): AdEventMessage | undefined {
  const { type, ...fields } = fieldsOf(payload);
  const { visible, clickable, userIsPremium } = fields;
  switch (type) {
    case 'creative_hidden':
      return { type };
    case 'slot_visibility':
      return typeof visible === 'boolean' ? { type, visible } : undefined;
    case 'click': {
      const inputMethod = oneOf(INPUT_METHODS, fields.inputMethod);
      return inputMethod && { type, inputMethod };
    }
    case 'creative_shown': {
      const placement = oneOf(SCREEN_IDS, fields.placement);
      const adId = oneOf(AD_IDS, fields.adId);
      const adKind = oneOf(AD_KINDS, fields.adKind);
      if (!placement || !adId || !adKind) return undefined;
      if (typeof clickable !== 'boolean' || typeof userIsPremium !== 'boolean') return undefined;
      return { type, placement, adId, adKind, clickable, userIsPremium };
    }
    default:
      return undefined;
  }
}
