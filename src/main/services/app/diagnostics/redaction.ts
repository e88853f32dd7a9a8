import { homedir, userInfo } from 'node:os';
import { escapeRegex } from '#shared/rules/escape-regex';
import { redactText } from '../redaction';

function userName(): string {
  try {
    return userInfo().username;
  } catch {
    return ''; // a system may know no name for its user
  }
}

/**
 * Takes the user's name and secrets out of a path or a message. Besides the home folder, people name folders on other
 * drives after themselves.
 */
export function withoutUser(text: string, name = userName(), home = homedir()): string {
  const redacted = redactText(text, home);
  if (!name) return redacted;
  return redacted.replace(new RegExp(`([\\\\/])${escapeRegex(name)}(?=[\\\\/]|$)`, 'gi'), '$1[user]');
}
