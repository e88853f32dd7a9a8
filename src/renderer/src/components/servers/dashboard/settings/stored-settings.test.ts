/*
 * Checks the conversions between stored data and the settings on screen: Java arguments, typed
 * property values, linked properties and the fields offered for an edition and version. The
 * functions are called directly with small literal inputs, without a session or a host.
 */
import { expect, it } from 'vitest';
import { fieldsOf, typedValue, withLinkedProperties } from './property-fields';
import { cleanJvmText } from './record-fields';
import { recordChange, settingsOf } from './stored-settings';

/**
 * Neither of these begins with -X, so they never count as the user's own. Their common beginning
 * marks them as arguments that a version change may replace.
 */
const LOG = '-Dlog4j2.formatMsgNoLookups=true';
const OLD_LOG = '-Dlog4j.configurationFile=log4j2_17-111.xml';

it('keeps Java arguments that the user did not set', () => {
  const present = ['-Xss4M', LOG, '-Da=b'];
  // The match ignores case, so -XMS1G is dropped as a memory argument just like -Xmx4G, while
  // -xss2m stays.
  expect(cleanJvmText('  -Xmx4G -XX:+UseG1GC  -Dx=1 -XMS1G -xss2m ')).toBe('-XX:+UseG1GC -xss2m');
  const { record } = settingsOf({ jvmArgs: present } as never);
  expect(record).toMatchObject({ jvmText: '-Xss4M', ram: 2048, enableNogui: true, javaPath: '' });

  // The new text replaces -Xss4M, and -Dx=1 in it is ignored. The arguments that are not the
  // user's follow in their old order.
  expect(recordChange({ jvmText: ' -XX:+UseG1GC -Dx=1' }, present)).toEqual({
    jvmArgs: ['-XX:+UseG1GC', LOG, '-Da=b'],
  });
  // Splitting an empty text gives one empty word, which must not end up in the stored list.
  expect(recordChange({ jvmText: '' }, present)).toEqual({ jvmArgs: [LOG, '-Da=b'] });
  expect(recordChange({ startOnAppLaunch: true }, present)).toEqual({ startOnAppLaunch: true });
  // Other versions need another protection, or none.
  const program = { version: '1.8.9' };
  // Without a new text the user's -Xss4M is kept. The given log arguments take the place of LOG
  // and go to the end.
  expect(recordChange({ program }, present, [OLD_LOG])).toEqual({
    version: '1.8.9',
    jvmArgs: ['-Xss4M', '-Da=b', OLD_LOG],
  });
  // An empty list still removes LOG, unlike a missing one, which leaves the arguments alone.
  expect(recordChange({ program }, [LOG], [])).toEqual({ version: '1.8.9', jvmArgs: [] });
});

it('writes properties in the format of the game, with linked properties', () => {
  expect(typedValue('max-players', '020')).toBe(20);
  expect(typedValue('pvp', 'false')).toBe(false);
  // Text that looks like a number or a switch stays text for a property that holds text.
  expect([typedValue('motd', '007'), typedValue('motd', 'true')]).toEqual(['007', 'true']);
  expect(withLinkedProperties('white-list', 'false', 'java')).toEqual({
    'white-list': 'false',
    'enforce-whitelist': 'false',
  });
  expect(withLinkedProperties('online-mode', 'false', 'bedrock')).toEqual({
    'online-mode': 'false',
    'allow-list': 'false',
  });
  expect(withLinkedProperties('online-mode', 'false', 'java')).toEqual({ 'online-mode': 'false' });
});

it('offers only properties that the edition and version support', () => {
  const keysOf = (...place: Parameters<typeof fieldsOf>) => fieldsOf(...place).map(({ key }) => key);
  expect(keysOf('security', 'java', '1.18.2')).not.toContain('enforce-secure-profile');
  expect(keysOf('security', 'java', '1.19')).toEqual([
    'spawn-protection',
    'white-list',
    'enforce-whitelist',
    'online-mode',
    'enforce-secure-profile',
  ]);
  expect(keysOf('security', 'bedrock', '1.21.4')).toEqual(['allow-list', 'online-mode']);
  expect(keysOf('performance', 'bedrock')).toEqual([
    'max-players',
    'view-distance',
    'tick-distance',
    'max-threads',
  ]);
  expect(keysOf('gameplay', 'bedrock')).toEqual(expect.arrayContaining(['allow-cheats', 'experimental']));
});
