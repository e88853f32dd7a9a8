import { usernameFaults } from '#shared/rules/usernames';

const TEXTS = {
  tooShort: 'account.profile.valMinLength',
  tooLong: 'account.profile.valMaxLength',
  characters: 'account.profile.valChars',
} as const;

/** The problems of a name, as text keys. */
export const validateUsername = (typed: string) => usernameFaults(typed.trim()).map((fault) => TEXTS[fault]);
