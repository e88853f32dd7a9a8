import type { Picture } from '#node/png';
import type { ServerType } from '#shared/types/server-record';
import type { IconVariant } from '../../app/seasonal-icon';

/** The side length of a drawing in pixels, and its scale in the icon. */
const SIDE = 16;
const SCALE = 4;
/** The row of the grass. The sky is above it, and the earth below. */
const GROUND = 12;
/** The width of a symbol, which stands in the middle of the grass. */
const SYMBOL_WIDTH = 8;

interface Season {
  /** Colours from top to bottom. */
  readonly sky: readonly [string, string, string];
  /** The sun or the moon. */
  readonly light: string;
  readonly grass: string;
  readonly earth: readonly [string, string];
}

const SEASONS: Readonly<Record<IconVariant, Season>> = {
  default: {
    sky: ['#5f93b2', '#7cabc4', '#a6cad4'],
    light: '#f2e0b0',
    grass: '#74a857',
    earth: ['#86614a', '#6b4b3a'],
  },
  halloween: {
    sky: ['#2d2643', '#4b355b', '#7b4b58'],
    light: '#e8923c',
    grass: '#66643f',
    earth: ['#514049', '#3b2e38'],
  },
  xmas: {
    sky: ['#31506f', '#56799b', '#90b2ca'],
    light: '#f5f1e3',
    grass: '#eff4f6',
    earth: ['#86705f', '#655145'],
  },
};

/** The colours of the letters in the symbols. */
const COLOURS: Readonly<Record<string, string>> = {
  L: '#5b9a55',
  l: '#3f7a49',
  W: '#6f4e3a',
  P: '#f1ece0',
  p: '#cfc6b4',
  i: '#8c8577',
  C: '#e3d3b4',
  c: '#b98f63',
  A: '#5d6470',
  a: '#3f4550',
  S: '#8b8f96',
  s: '#6d7178',
  F: '#e9853a',
  f: '#f6c453',
  R: '#b65a5a',
  B: '#5576a8',
  Y: '#dcb65c',
  G: '#6f9f6a',
  D: '#55565c',
  d: '#3a3b41',
};

/** The symbol of each server type, one letter per pixel. */
const SYMBOLS: Readonly<Record<ServerType, readonly string[]>> = {
  /** A tree. */
  vanilla: ['..LLLL..', '.LLLLLL.', 'LLLLLLll', 'LLLLLlll', '.LLllll.', '...WW...', '...WW...', '...WW...'],
  /** A written sheet. */
  paper: ['PPPPPp..', 'PPPPPpp.', 'PiiiiPP.', 'PPPPPPP.', 'PiiiiiP.', 'PPPPPPP.', 'PiiiPPP.', 'PPPPPPP.'],
  /** Cloth on a loom. */
  fabric: ['WWWWWWWW', 'W.CcCc.W', 'W.cCcC.W', 'W.CcCc.W', 'W.cCcC.W', 'W.CcCc.W', 'W......W', 'W......W'],
  /** An anvil. */
  forge: ['AAAAAAAA', 'AAAAAAAA', '.aAAAAa.', '...AA...', '...AA...', '..aAAa..', '.aaaaaa.'],
  /** A furnace with its fire. */
  neoforge: ['SSSSSSSS', 'SsSSSSsS', 'SSSSSSSS', 'SSaaaaSS', 'SsaFfasS', 'SSFffFSS', 'SSSSSSSS', 'sSsSSsSs'],
  /** A blanket of patches. */
  quilt: ['RRBBGGYY', 'RRBBGGYY', 'GGYYRRBB', 'GGYYRRBB', 'BBRRYYGG', 'BBRRYYGG', 'YYGGBBRR', 'YYGGBBRR'],
  /** The rock below everything. */
  bedrock: ['..DDDD..', '.DDDdDD.', '.DdDDDd.', 'DDDDdDDD', 'DdDDDDdD', 'DDDdDDDD', 'dDDDDdDD'],
};

const isSky = (y: number): boolean => y < GROUND;

function colourAt(x: number, y: number, symbol: readonly string[], season: Season): string {
  const pixel = symbol[y - GROUND + symbol.length]?.[x - (SIDE - SYMBOL_WIDTH) / 2];
  if (isSky(y) && pixel && pixel !== '.') return COLOURS[pixel] ?? season.light;
  if (y === GROUND) return season.grass;
  // Scatters the darker colour irregularly.
  if (y > GROUND) return season.earth[(x * 5 + y * 3) % 7 < 2 ? 1 : 0];
  if (x >= 13 && x <= 14 && y >= 1 && y <= 2) return season.light;
  return season.sky[y < 4 ? 0 : y < 8 ? 1 : 2];
}

export function drawDefaultIcon(kind: ServerType, variant: IconVariant): Picture {
  const side = SIDE * SCALE;
  const rgba = new Uint8Array(side * side * 4);
  for (let at = 0; at < side * side; at++) {
    const [x, y] = [Math.floor((at % side) / SCALE), Math.floor(at / side / SCALE)];
    const colour = Number.parseInt(colourAt(x, y, SYMBOLS[kind], SEASONS[variant]).slice(1), 16);
    rgba.set([colour >> 16, (colour >> 8) & 255, colour & 255, 255], at * 4);
  }
  return { width: side, height: side, rgba };
}
