/*
 * Writes one text property into the property store of a window or shortcut, through methods 6 and
 * 7 of its COM interface. setTaskbarProperty sets the value; a caller that writes to a shortcut
 * then commits the same store.
 */
import koffi from 'koffi';
import { check, guid, methodOf } from './com';

/* What the taskbar knows about a window or a shortcut. */

export const I_PROPERTY_STORE = '886D8EEB-8CF2-4446-8D02-CDBA1DBDCF99';
const GROUP = '9F4C2855-9F79-4B39-A8D0-E1D42DE1D5F3';
const NUMBERS = { command: 2, icon: 3, name: 4, id: 5 } as const;
const TEXT_TYPE = 31;

const propertyKey = koffi.struct({ group: koffi.array('uint8', 16), number: 'uint' });
const propertyValue = koffi.struct({ type: 'uint64', text: 'str16', unused: 'uint64' });
const setValue = methodOf(6, koffi.pointer(propertyKey), koffi.pointer(propertyValue));
export const commit = methodOf(7);

export function setTaskbarProperty(store: bigint, name: keyof typeof NUMBERS, text: string): void {
  // For 'id', the key is GROUP with number 5.
  const key = { group: guid(GROUP), number: NUMBERS[name] };
  check(setValue(store, key, { type: TEXT_TYPE, text, unused: 0 }));
}
