import type { TextKey } from '../../../locales/keys';

/** Why the user cannot go on yet, in the wizard's own words. What the host refuses, it says itself. */
export class StepProblem extends Error {
  constructor(
    readonly title: TextKey<'setup'>,
    readonly description: TextKey<'setup'>,
  ) {
    super(title);
  }
}
