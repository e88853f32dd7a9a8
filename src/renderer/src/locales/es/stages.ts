/*
 * Adds no words of its own: the text passed in is the whole message.
 */
import type { STAGES } from '#shared/texts/stages';
import type { Translated } from '../catalogue';

export const esStages: Translated<typeof STAGES> = {
  said: '{{text}}',
};
