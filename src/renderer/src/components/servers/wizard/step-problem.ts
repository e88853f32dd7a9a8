import type { TextKey } from '../../../locales/keys';

/** A translated reason why the user cannot continue yet. The host's refusals have their own texts. */
export class StepProblem extends Error {
  constructor(
    readonly title: TextKey<'setup'>,
    readonly description: TextKey<'setup'>,
  ) {
    super(title);
  }
}
