// Draws the application's icons into resources/. Run it after changing a picture: node scripts/draw-icons.mjs
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { crc32, deflateSync } from 'node:zlib';

/**
 * Found from the script's own place, so the working folder does not matter.
 */
const RESOURCES = join(import.meta.dirname, '..', 'resources');

/** Each letter is a square pixel; a dot is transparent. */
const PICTURES = {
  default: {
    colours: {
      a: '#66a5b9', // sky, from the top down
      b: '#7ab6c4',
      c: '#92c8ce',
      d: '#b0dad7',
      s: '#f2dfae', // sun
      u: '#7db56c', // leaves
      t: '#5f9d5f',
      T: '#478053',
      w: '#7b5844', // wood
      g: '#8abb6f', // grass
      G: '#6ca15c',
      e: '#966c4e', // earth
      E: '#79543f',
      x: '#5799a8', // sea
      y: '#417f91',
      z: '#30657a',
    },
    rows: [
      '..aaaaaaaaaaaa..',
      '.aaaaaaaaaaaaaa.',
      'aaaaauuuuaaaaaaa',
      'bbbbuutttTbsssbb',
      'bbbuuttttTbsssbb',
      'bbbutttttTbsssbb',
      'cccctttTTTcccccc',
      'ccccccwwcccccccc',
      'ccccccwwcccccccc',
      'dddgggggggggdddd',
      'ddggGgggGGggGddd',
      'ddeeGeeeeGeeEddd',
      'xxxEeeEeeeeExxxx',
      'yyxxxEEEEExxxyyy',
      '.yyyyyxxyyyyyxx.',
      '..zzzzzzzzzzzz..',
    ],
  },
  halloween: {
    colours: {
      a: '#3a3154',
      b: '#4d3c66',
      c: '#6e4a70',
      d: '#9a5f6c',
      s: '#f0d9a0', // moon
      w: '#2b2233',
      o: '#e08a3c', // pumpkin
      O: '#bd6a2d',
      f: '#fbe08a', // its face
      h: '#6f8a4c', // its stalk
      g: '#7d7a4e',
      G: '#636240',
      e: '#6b4a49',
      E: '#523839',
      x: '#574a72',
      y: '#43395d',
      z: '#332b49',
    },
    rows: [
      '..aaaaaaaaaaaa..',
      '.aaaaaaaaaasssa.',
      'aaawaaaawaasssaa',
      'bwbwbbbwwbbsssbb',
      'bwwwwbwwbbbbbbbb',
      'bbbwwwwbbbhbbbbb',
      'ccccwwccooooOccc',
      'ccccwwccofofOccc',
      'ccccwwccooooOccc',
      'dddgwwggofffOddd',
      'ddggGgggooooOddd',
      'ddeeGeeeeGeeEddd',
      'xxxEeeEeeeeExxxx',
      'yyxxxEEEEExxxyyy',
      '.yyyyyxxyyyyyxx.',
      '..zzzzzzzzzzzz..',
    ],
  },
  xmas: {
    colours: {
      a: '#3f5680',
      b: '#527099',
      c: '#7391b3',
      d: '#9db6cc',
      f: '#f4f7fa', // snow
      F: '#d3e0ea',
      s: '#f4d27a', // star
      t: '#4f8a63',
      T: '#3b6d52',
      r: '#d4625c', // baubles
      w: '#7b5844',
      e: '#8c6a56',
      E: '#6f5145',
      x: '#6f9dba',
      y: '#5482a3',
      z: '#406a8b',
    },
    rows: [
      '..aaaaaaaaaaaa..',
      '.aafaaasaaaaaaa.',
      'aaaaaaataaaafaaa',
      'bbbbbbftTbbbbbbb',
      'bfbbbttrTTbbbbbb',
      'bbbbbbttTbbbbfbb',
      'cccccfttTTcccccc',
      'cfccttrttTTccccc',
      'cccfttttrtTTccfc',
      'dddddddwdddddddd',
      'ddfffffffffffddd',
      'ddeFFeFFFeFFEddd',
      'xxxEeeEeeeeExxxx',
      'yyxxxEEEEExxxyyy',
      '.yyyyyxxyyyyyxx.',
      '..zzzzzzzzzzzz..',
    ],
  },
};

/** For the menu bar of macOS, which sets the colour itself. */
const TRAY = {
  colours: { '#': '#000000' },
  rows: [
    '....................',
    '.......######.......',
    '.....##########.....',
    '.....##########.....',
    '....############....',
    '....############....',
    '.....##########.....',
    '.......######.......',
    '.........##.........',
    '.........##.........',
    '.........##.........',
    '.##################.',
    '.##################.',
    '....................',
    '..################..',
    '...##############...',
    '....############....',
    '......########......',
    '........####........',
    '....................',
  ],
};

/**
 * Builds one PNG chunk: length, type, content, checksum. The length counts the content alone, but
 * the checksum covers the type as well. The empty `IEND` thus has length 0 and takes 12 bytes.
 */
function chunk(type, content) {
  const body = Buffer.concat([Buffer.from(type, 'latin1'), content]);
  // Holds the two numbers that enclose the body: the length in the first four bytes, the checksum
  // in the last four.
  const ends = Buffer.alloc(8);
  ends.writeUInt32BE(content.length, 0);
  ends.writeUInt32BE(crc32(body), 4);
  return Buffer.concat([ends.subarray(0, 4), body, ends.subarray(4)]);
}

/** Draws each letter as a square of `scale` pixels. */
function png({ rows, colours }, scale) {
  // The number of rows serves as width and height, so pictures must be square: 16 rows at scale 32
  // give 512 by 512 pixels.
  const size = rows.length * scale;
  const header = Buffer.alloc(13);
  header.writeUInt32BE(size, 0);
  header.writeUInt32BE(size, 4);
  // The last three bytes stay 0, meaning deflate compression, the standard filters and no
  // interlacing.
  header.set([8, 6], 8); // 8 bits each of red, green, blue and alpha
  const lines = rows.flatMap((row) => {
    // A row that is too short or long would shift all pixels after it, since the image data has no
    // marks between lines.
    if (row.length !== rows.length) throw new Error(`Not a square: "${row}"`);
    const pixels = [...row].flatMap((letter) => {
      // Four bytes for each pixel: '#66a5b9' becomes 66a5b9ff, fully opaque, and a dot becomes
      // four zeros. A letter without a colour in the picture's table makes this throw.
      const colour = letter === '.' ? '00000000' : `${colours[letter].slice(1)}ff`;
      return Array(scale).fill(Buffer.from(colour, 'hex'));
    });
    // PNG wants a filter type before each line, and 0 means unfiltered. At scale 2, a row of 16
    // letters becomes a line of 1 + 32 × 4 = 129 bytes, repeated twice.
    return Array(scale).fill(Buffer.concat([Buffer.of(0), ...pixels]));
  });
  // The signature is read as latin1 so that \x89 stays one byte; UTF-8 would make it two. `IHDR`
  // must come first and `IEND` last.
  return Buffer.concat([
    Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'),
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(Buffer.concat(lines), { level: 9 })),
    chunk('IEND', Buffer.alloc(0)),
  ]);
}

/** A Windows icon: the same picture in several sizes, each as a PNG. */
function ico(picture, scales) {
  const files = scales.map((scale) => png(picture, scale));
  // An icon file starts with 6 bytes of header and a 16-byte entry for each image; the images
  // follow in the same order.
  const head = Buffer.alloc(6 + 16 * files.length);
  // The type 1 means icon. The two bytes before it are reserved and stay 0.
  head.writeUInt16LE(1, 2);
  head.writeUInt16LE(files.length, 4);
  // Offsets count from the start of the file, so the first image lies right behind the entries: at
  // 6 + 16 × 6 = 102 for six sizes.
  let offset = head.length;
  for (const [index, file] of files.entries()) {
    const size = picture.rows.length * scales[index];
    const at = 6 + 16 * index;
    // Width and height have one byte each, so 256, from 16 rows at scale 16, does not fit and
    // wraps to 0. Smaller sizes are kept as they are.
    head.set([size % 256, size % 256], at); // 0 stands for 256
    // One colour plane; the next field gives 32 bits for each pixel, matching the RGBA data of
    // `png`.
    head.writeUInt16LE(1, at + 4);
    head.writeUInt16LE(32, at + 6);
    head.writeUInt32LE(file.length, at + 8);
    head.writeUInt32LE(offset, at + 12);
    // Moves past this image, so that the next entry points to where the next image starts.
    offset += file.length;
  }
  return Buffer.concat([head, ...files]);
}

// Creates `resources` too if needed, which the two writes at the end rely on.
mkdirSync(join(RESOURCES, 'icons'), { recursive: true });
for (const [name, picture] of Object.entries(PICTURES)) {
  writeFileSync(join(RESOURCES, 'icons', `${name}.png`), png(picture, 16));
  // With 16 rows these scales give 16, 32, 48, 64, 128 and 256 pixels.
  writeFileSync(join(RESOURCES, 'icons', `${name}.ico`), ico(picture, [1, 2, 3, 4, 8, 16]));
}
writeFileSync(join(RESOURCES, 'icon.png'), png(PICTURES.default, 32));
// The picture has 20 rows, so the result is 40 pixels wide and high.
writeFileSync(join(RESOURCES, 'vezorivarivetrayicon.png'), png(TRAY, 2));
