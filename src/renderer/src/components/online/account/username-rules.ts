import { usernameFaults } from '#shared/rules/usernames';

const TEXTS = {
  tooShort: 'account.profile.valMinLength',
  tooLong: 'account.profile.valMaxLength',
  characters: 'account.profile.valChars',
} as const;

/** What is wrong with a name, as keys of texts. */
export const validateUsername = (typed: string) => usernameFaults(typed.trim()).map((fault) => TEXTS[fault]);
