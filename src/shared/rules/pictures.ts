/** A drawing (SVG) of a few letters can stop the window for ever. These formats consist of pixels. */
const PIXELS = /^data:image\/(?:png|jpe?g)[;,]/i;

export const isPixelPicture = (address: string): boolean => PIXELS.test(address);
