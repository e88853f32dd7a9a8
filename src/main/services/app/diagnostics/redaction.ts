import { homedir, userInfo } from 'node:os';
import { escapeRegex } from '#shared/rules/escape-regex';
import { redactText } from '../redaction';

function userName(): string {
  try {
    return userInfo().username;
  } catch {
    return ''; // the system may have no name for the user
  }
}

/**
 * Removes the user's name and secrets from a path or a message, also where a folder outside the home folder
 * bears the user's name.
 */
export function withoutUser(text: string, name = userName(), home = homedir()): string {
  const redacted = redactText(text, home);
  if (!name) return redacted;
  return redacted.replace(new RegExp(`([\\\\/])${escapeRegex(name)}(?=[\\\\/]|$)`, 'gi'), '$1[user]');
}
