/*
 * Checks the default amounts, the ratings, the slider's zones and the rounding of memory.
 */
import { expect, it } from 'vitest';
import type { ServerType } from '#shared/types/server-record';
import { assessRam, type RamRating, recommendedRam, roundRam } from './ram-rules';

const computer = (availableRam: number, totalRam = 16384) => ({ availableRam, totalRam, cpuCores: 8 });
const server = (serverType: ServerType, isModded = false) => ({ serverType, isModded });

// The default is the middle of the range. A modded Paper server uses the modded range: 8192 and
// 12288 give 10240.
it.each<[serverType: ServerType, isModded: boolean, ram: number]>([
  ['vanilla', false, 3584],
  ['paper', false, 7168],
  ['paper', true, 10240],
  ['forge', true, 10240],
  ['bedrock', false, 3072],
])('starts a %s server (modded: %s) with %i MB', (serverType, isModded, ram) => {
  expect(recommendedRam(server(serverType, isModded))).toBe(ram);
});

// Both ends of a range are optimal. Free memory is compared first, so 12800 is "exceeds" and not
// "above", and Paper's minimum of 6144 makes 6000 free "insufficient" for any amount.
it.each<[serverType: ServerType, ram: number, available: number, rating: RamRating]>([
  ['vanilla', 2560, 12288, 'below'],
  ['vanilla', 3072, 12288, 'optimal'],
  ['vanilla', 4096, 12288, 'optimal'],
  ['vanilla', 6144, 12288, 'above'],
  ['vanilla', 12800, 12288, 'exceeds'],
  ['paper', 512, 6000, 'insufficient'],
])('rates %s with %i MB where %i are free: %s', (serverType, ram, available, rating) => {
  expect(assessRam(ram, server(serverType), computer(available)).rating).toBe(rating);
});

// Zones without width disappear: with 10240 free, the good zone ends there and no second fair zone
// follows.
it.each<[what: string, available: number, zones: string]>([
  ['enough memory', 13000, 'fair 8192, good 12288, fair 13000, bad 16384'],
  ['less free memory than the best amount', 10240, 'fair 8192, good 10240, bad 16384'],
  ['too little memory', 6000, 'fair 6000, bad 16384'],
  ['nothing else running', 16384, 'fair 8192, good 12288, fair 16384'],
])('divides the slider of a modded server into zones on a computer with %s', (_what, available, zones) => {
  const found = assessRam(8192, server('fabric', true), computer(available)).zones;
  expect(found.map(({ tone, to }) => `${tone} ${to}`).join(', ')).toBe(zones);
});

// 1280 is 2.5 steps and rounds up to 3, while 0 is raised to the minimum.
it.each([
  [0, 512],
  [1279, 1024],
  [1280, 1536],
  [1300, 1536],
])('rounds memory to whole steps: %i becomes %i', (ram, rounded) => expect(roundRam(ram)).toBe(rounded));
