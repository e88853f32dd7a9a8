/*
 * Describes which server properties the settings page can edit, and the rules for changing them.
 * `fieldsOf` picks the fields for one card from the table. For a change, `withLinkedProperties`
 * adds the properties that must follow, `requiredPropertyOf` names the one that a property depends
 * on, and `warningFor` gives the question to ask first. Values stay text throughout, so a switch
 * compares with "true" and "false", and only `typedValue` turns them into booleans and numbers.
 */
import { compareGameVersions } from '#shared/rules/game-versions';
import type { Edition } from '#shared/rules/server-kinds';
import type { PropertyValue } from '#shared/rules/server-properties';
import type { TextKey } from '../../../../locales/keys';

/* The properties of `server.properties` that have a field. All values are text, as in the file. */

type Control =
  | { readonly type: 'switch' }
  | { readonly type: 'choice'; readonly options: readonly Choice[] }
  /** `max` is only a recommendation, unless `isLimited` is set. */
  | { readonly type: 'number'; readonly min: number; readonly max: number; readonly isLimited?: true }
  | { readonly type: 'motd' };

/**
 * The text keys of the dashboard that start with "property.".
 */
type Label = Extract<TextKey<'dashboard'>, `property.${string}`>;
/**
 * Keeps only the labels that also have an explanation. `property.motd` is accepted only if
 * `property.motdDesc` exists, so a missing text is found by the type check and not on the page.
 */
type Named = { [Key in Label]: `${Key}Desc` extends Label ? Key : never }[Label];

/**
 * One entry of the table. An edition that needs other limits or options gets an entry of its own.
 */
export interface PropertyField {
  /**
   * The name in the file. It is not unique in the table: `view-distance` has one entry for Java
   * from 2 and one for Bedrock from 5, so a search by key must also look at the edition.
   */
  readonly key: string;
  /** A text key. The same key with "Desc" at its end is the explanation. */
  readonly label: Named;
  /**
   * Decides which input the row shows and which values it offers.
   */
  readonly control: Control;
  /** The value shown when the file does not contain the property. */
  readonly usual: string;
  /**
   * The card that shows the field.
   */
  readonly group: 'gameplay' | 'performance' | 'security';
  /** Both editions if omitted. */
  readonly edition?: Edition;
  /** The first game version that supports the property. */
  readonly since?: string;
}

/**
 * Shared by all the on/off fields, whose values are the texts "true" and "false".
 */
const SWITCH: Control = { type: 'switch' };
/**
 * `as const` keeps `type` as the literal "number", which `Control` requires.
 */
const FROM_2_TO_16 = { type: 'number', min: 2, max: 16 } as const;

/**
 * Each value as it is written in the file, with the key of its display name. `satisfies` checks
 * the keys of the texts but keeps the exact names, from which `Choice` is derived.
 */
const CHOICES = {
  survival: 'choice.survival',
  creative: 'choice.creative',
  adventure: 'choice.adventure',
  spectator: 'choice.spectator',
  peaceful: 'choice.peaceful',
  easy: 'choice.easy',
  normal: 'choice.normal',
  hard: 'choice.hard',
} as const satisfies Readonly<Record<string, TextKey<'dashboard'>>>;
/**
 * A field can only offer options that have a display name, so a new option must be added to
 * `CHOICES` first.
 */
type Choice = keyof typeof CHOICES;

/** Undefined for values that users can only write into the file by hand. */
export const nameOfChoice = (option: string): (typeof CHOICES)[Choice] | undefined =>
  Object.hasOwn(CHOICES, option) ? CHOICES[option as Choice] : undefined;

/** The cards show their fields in this order. */
export const PROPERTY_FIELDS: readonly PropertyField[] = [
  {
    key: 'gamemode',
    label: 'property.gameMode',
    control: { type: 'choice', options: ['survival', 'creative', 'adventure', 'spectator'] },
    usual: 'survival',
    group: 'gameplay',
    edition: 'java',
  },
  {
    key: 'gamemode',
    label: 'property.gameMode',
    control: { type: 'choice', options: ['survival', 'creative', 'adventure'] },
    usual: 'survival',
    group: 'gameplay',
    edition: 'bedrock',
  },
  {
    key: 'force-gamemode',
    label: 'property.forceGameMode',
    control: SWITCH,
    usual: 'false',
    group: 'gameplay',
  },
  {
    key: 'difficulty',
    label: 'property.difficulty',
    control: { type: 'choice', options: ['peaceful', 'easy', 'normal', 'hard'] },
    usual: 'easy',
    group: 'gameplay',
  },
  {
    key: 'motd',
    label: 'property.motd',
    control: { type: 'motd' },
    usual: '',
    group: 'gameplay',
    edition: 'java',
  },
  {
    key: 'server-name',
    label: 'property.motd',
    control: { type: 'motd' },
    usual: '',
    group: 'gameplay',
    edition: 'bedrock',
  },
  {
    key: 'max-players',
    label: 'property.maxPlayers',
    control: { type: 'number', min: 1, max: 100 },
    usual: '20',
    group: 'performance',
  },
  {
    key: 'view-distance',
    label: 'property.viewDistance',
    control: FROM_2_TO_16,
    usual: '10',
    group: 'performance',
    edition: 'java',
  },
  {
    key: 'view-distance',
    label: 'property.viewDistance',
    control: { type: 'number', min: 5, max: 16 },
    usual: '10',
    group: 'performance',
    edition: 'bedrock',
  },
  {
    key: 'simulation-distance',
    label: 'property.simulationDistance',
    control: FROM_2_TO_16,
    usual: '8',
    group: 'performance',
    edition: 'java',
  },
  {
    key: 'tick-distance',
    label: 'property.simulationDistance',
    control: { type: 'number', min: 4, max: 12, isLimited: true },
    usual: '4',
    group: 'performance',
    edition: 'bedrock',
  },
  {
    key: 'max-threads',
    label: 'property.maxThreads',
    control: FROM_2_TO_16,
    usual: '8',
    group: 'performance',
    edition: 'bedrock',
  },
  {
    key: 'spawn-protection',
    label: 'property.spawnProtection',
    control: { type: 'number', min: 0, max: 64 },
    usual: '16',
    group: 'security',
    edition: 'java',
  },
  { key: 'pvp', label: 'property.enablePvp', control: SWITCH, usual: 'true', group: 'gameplay' },
  {
    key: 'allow-cheats',
    label: 'property.allowCheats',
    control: SWITCH,
    usual: 'true',
    group: 'gameplay',
    edition: 'bedrock',
  },
  { key: 'allow-flight', label: 'property.allowFlight', control: SWITCH, usual: 'false', group: 'gameplay' },
  {
    key: 'enable-command-block',
    label: 'property.enableCommandBlock',
    control: SWITCH,
    usual: 'false',
    group: 'gameplay',
  },
  {
    key: 'white-list',
    label: 'property.enableWhitelist',
    control: SWITCH,
    usual: 'false',
    group: 'security',
    edition: 'java',
  },
  {
    key: 'allow-list',
    label: 'property.enableWhitelist',
    control: SWITCH,
    usual: 'false',
    group: 'security',
    edition: 'bedrock',
  },
  {
    key: 'enforce-whitelist',
    label: 'property.enforceWhitelist',
    control: SWITCH,
    usual: 'false',
    group: 'security',
    edition: 'java',
  },
  { key: 'online-mode', label: 'property.onlineMode', control: SWITCH, usual: 'true', group: 'security' },
  {
    key: 'enforce-secure-profile',
    label: 'property.enforceSecureProfile',
    control: SWITCH,
    usual: 'true',
    group: 'security',
    edition: 'java',
    since: '1.19',
  },
  { key: 'hardcore', label: 'property.hardcore', control: SWITCH, usual: 'false', group: 'gameplay' },
  {
    key: 'experimental',
    label: 'property.experimentalFeatures',
    control: SWITCH,
    usual: 'false',
    group: 'gameplay',
    edition: 'bedrock',
  },
];

/**
 * Returns the fields of a group in the table's order. A field without an edition passes for both,
 * since the missing value is replaced by the edition asked for. A field with `since` also needs a
 * game version that is not older: `enforce-secure-profile` is left out for 1.18.2 and shown from
 * 1.19 on.
 */
export const fieldsOf = (
  group: PropertyField['group'],
  edition: Edition,
  gameVersion = '',
): readonly PropertyField[] =>
  PROPERTY_FIELDS.filter(
    (field) =>
      field.group === group &&
      (field.edition ?? edition) === edition &&
      (!field.since || compareGameVersions(gameVersion, field.since) >= 0),
  );

/** The change, with other properties that must change along with it. */
export function withLinkedProperties(key: string, value: string, edition: Edition): Record<string, string> {
  // Enforcement follows the whitelist both ways: "true" sets both to "true", and "false" sets both
  // to "false". `enforce-whitelist` can still be changed alone afterwards, because its own change
  // has no linked property.
  if (key === 'white-list') return { [key]: value, 'enforce-whitelist': String(value === 'true') };
  // On Bedrock the allow list depends on online mode, so it is switched off along with it.
  // Switching online mode on again does not bring the allow list back.
  if (key === 'online-mode' && edition === 'bedrock' && value === 'false') {
    return { [key]: value, 'allow-list': 'false' };
  }
  // Every other change stands alone.
  return { [key]: value };
}

/** Properties that only have an effect together with another one. */
const NEEDS: Readonly<Record<string, string>> = {
  'enforce-whitelist': 'white-list',
  'allow-list': 'online-mode',
};

/**
 * Gives the property that must be on for this one to work, such as `white-list` for
 * `enforce-whitelist`, or undefined if it depends on none.
 */
export const requiredPropertyOf = (key: string): string | undefined => NEEDS[key];

/**
 * Only switching one of these off leads to a question. `warningFor` returns undefined for "true"
 * and for properties that are not listed here.
 */
const WARNINGS = {
  'white-list': 'securityWarning.whitelistDisabled',
  'online-mode': 'securityWarning.onlineModeDisabled',
  'enforce-whitelist': 'securityWarning.enforceWhitelistDisabled',
} as const;

/** The question to ask before a change that lets strangers join. */
export const warningFor = (
  key: string,
  value: string,
): (typeof WARNINGS)[keyof typeof WARNINGS] | undefined =>
  value === 'false' && Object.hasOwn(WARNINGS, key) ? WARNINGS[key as keyof typeof WARNINGS] : undefined;

/** Converts the text to the value's type. A message stays text, even if it is a number or "true". */
export function typedValue(key: string, text: string): PropertyValue {
  // Must come before the conversions: a message of "2024" would otherwise become a number, and
  // "true" a boolean.
  if (key === 'motd' || key === 'server-name') return text;
  // Letter case is ignored, so "TRUE" in a file written by hand also becomes `true`.
  if (/^(true|false)$/i.test(text)) return text.toLowerCase() === 'true';
  // Only plain decimals are converted: "10" becomes 10 and "-4.2" becomes -4.2. An empty text and
  // forms such as "1e3" stay text, although `Number` would accept both.
  return /^-?\d+(\.\d+)?$/.test(text) ? Number(text) : text;
}
