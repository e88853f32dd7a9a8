import { CodeMissingError } from '../../lib/load-later';

/** The key of the text that tells the user what the failure of a screen or dialog means. */
export const explainFailure = (error: unknown) =>
  error instanceof CodeMissingError ? 'common.screenFailed.codeMissing' : 'common.screenFailed.description';
