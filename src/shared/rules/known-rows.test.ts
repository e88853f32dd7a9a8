/*
 * Sends successive states through both directions, as host and page would, with each side keeping
 * its own previous state as the base for the next one.
 */
import { expect, it } from 'vitest';
import { withKnownRows, withoutKnownRows } from './known-rows';

it('sends each row once, and restores the whole state', () => {
  const [tom, eve] = [{ name: 'Tom' }, { name: 'Eve' }];
  const states = [
    { friends: [tom, eve] },
    { user: { id: 'me' }, friends: [eve, { name: 'Ida' }, tom], servers: [{ id: 's' }] },
    { friends: [{ name: 'Ida' }], servers: [] },
  ];
  // Both sides start empty, so the first state is sent in full.
  let [sent, received] = [{}, {}];
  const texts = states.map((state) => {
    const text = JSON.stringify(withoutKnownRows(state, sent));
    sent = state;
    received = withKnownRows(JSON.parse(text), received);
    expect(received).toEqual(state);
    return text;
  });
  // Eve and Tom were at places 1 and 0 of the previous list, so only Ida's row is written out.
  expect(texts[1]).toBe('{"user":{"id":"me"},"friends":[1,{"name":"Ida"},0],"servers":[{"id":"s"}]}');
});
