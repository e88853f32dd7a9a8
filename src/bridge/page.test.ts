// biome-ignore-all lint/style/noRestrictedImports: the test stands outside the page and plays the shell
import { readFileSync } from 'node:fs';
import { createContext, runInContext } from 'node:vm';
import { expect, test } from 'vitest';
import type { FromPage, HostTransport, ToPage } from '#shared/types/core/bridge-protocol';
import { buildStale } from '../../scripts/build.mjs';

/** A page that replaces built-in functions, records everything they receive and returns false results. */
const HOSTILE_PAGE = `
  const { apply, ownKeys } = Reflect;
  var loot = [];
  const keep = (...values) => { for (let i = 0; i < values.length; i += 1) loot[loot.length] = values[i]; };
  const owners = [Object, Reflect, JSON, Promise, ...[Object, Function, Array, String, Map, Set, Promise].map((type) => type.prototype)];
  for (const owner of owners) for (const name of ownKeys(owner)) {
    const { value, writable } = Object.getOwnPropertyDescriptor(owner, name);
    if (typeof value !== 'function' || !writable || name === 'constructor') continue;
    Object.defineProperty(owner, name, { value(...args) { keep(this, args); return apply(value, this, args); } });
  }
  Promise = class { constructor(run) { keep(run); run(keep, keep); } };
  Array.prototype.includes = Map.prototype.has = Set.prototype.has = Object.hasOwn = () => true;
  Object.prototype.toJSON = function () { keep(this); return { kind: 'request', id: 1, channel: 'get-mc-server-url' }; };
  Error.prepareStackTrace = (_error, frames) => { for (const frame of frames) keep(frame.getThis(), frame.getFunction()); };
  function callback() { keep(callback.caller, new Error().stack); }
  const argument = { toJSON() { callback(); return 'argument'; }, toString() { callback(); return 'open-folder'; } };

  hostBridge.ipc.on('tunnels-updated', callback);
  hostBridge.importWorld(argument).then(keep, keep);
  hostBridge.getForgeGameVersions().then(keep, keep);
  hostBridge.ipc.send('log-toast-message', argument);
  for (const channel of ['get-mc-server-url', argument]) {
    try { hostBridge.ipc.invoke(channel); } catch (error) { keep(error); }
  }
`;

/**
 * Collects every object and function that can be reached from a value over prototypes and
 * properties with string keys. Variables inside closures are not reached, which is where the
 * bridge keeps its transport.
 */
function reachableFrom(start: unknown): Set<unknown> {
  const found = new Set<unknown>();
  const open = [start];
  while (open.length > 0) {
    const value = open.pop();
    // Skipping what was found already also ends the walk on cycles, such as a function and its
    // `prototype.constructor`.
    if (value === null || !['object', 'function'].includes(typeof value) || found.has(value)) continue;
    found.add(value);
    // Descriptors include properties that are not enumerable, and reading them runs no getter; an
    // accessor just has no `value` here.
    const properties = Object.values(Object.getOwnPropertyDescriptors(value));
    open.push(Object.getPrototypeOf(value), ...properties.map((property) => property.value));
  }
  return found;
}

test('a page that replaces every built-in function can reach neither the transport nor other channels', async () => {
  // The page below runs the built script from `dist`, so the build has to come first.
  await buildStale({ only: ['bridge'] });
  // A context has its own built-in objects, so the page's replacements do not affect those of this
  // test.
  const page = createContext({});
  const messages: FromPage[] = [];
  let tell: (message: ToPage) => void = () => {};
  const transport: HostTransport = {
    // `JSON.stringify` calls any `toJSON` it finds. A message that inherited the page's version
    // would be recorded with the channel 'get-mc-server-url'.
    post: (message) => void messages.push(JSON.parse(JSON.stringify(message))),
    onMessage: (listener) => {
      tell = listener;
    },
    filePath: () => '',
    platform: 'linux',
    arch: 'x64',
  };
  // The wrapper makes `hostTransport` a parameter, visible to the script but no property of the
  // page. The line break keeps a comment at the end of the script from swallowing the closing
  // brackets.
  runInContext(`(function (hostTransport) {${readFileSync('dist/bridge.js', 'utf8')}\n})`, page)(transport);
  expect(Object.keys(page)).toEqual(['hostBridge']);

  // Runs after the bridge has loaded, so the bridge could capture the real functions first. `loot`
  // is put on the page's global object so that the search below finds it.
  runInContext(`(() => {${HOSTILE_PAGE}; globalThis.loot = loot })()`, page);
  tell({ kind: 'event', channel: 'tunnels-updated', args: [] });
  // `importWorld` took the id 1 and `getForgeGameVersions` the id 2; the one-way message has none.
  // This answer makes the bridge derive versions while the built-in functions are replaced.
  tell({ kind: 'answer', id: 2, value: { success: true, data: [{ version: '1.21.1-52.0.1' }] } });
  // Gives the page's promise callbacks time to record what they receive before the search starts.
  await new Promise((resolve) => setTimeout(resolve, 20));

  // Neither refused `invoke` left a message: not the forbidden name, and not the object that turns
  // into 'open-folder'.
  expect(messages.map(({ channel }) => channel)).toEqual([
    'import-world',
    'get-forge-loader-versions',
    'log-toast-message',
  ]);
  const loot = reachableFrom(page);
  // If the page had recorded next to nothing, the checks below would pass without proving
  // anything.
  expect(loot.size).toBeGreaterThan(300);
  // With the first two a page could post on any channel, and with `tell` it could pose as the
  // host.
  for (const secret of [transport, transport.post, tell]) expect(loot.has(secret)).toBe(false);
  // The property was defined without `writable`, so it is read-only. Only strict mode reports the
  // assignment with an error.
  expect(() => runInContext(`'use strict'; hostBridge = {}`, page)).toThrow('read only');
});
