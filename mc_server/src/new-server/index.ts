export { writeBasicFiles } from './basic-files';
export type { Preparation } from './preparation';
export { preparePaper, prepareVanilla } from './servers';
