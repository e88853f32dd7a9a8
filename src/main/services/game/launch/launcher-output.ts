import { StringDecoder } from 'node:string_decoder';
import { stripVTControlCharacters } from 'node:util';

/**
 * Tokens of Microsoft and of the game, which the launcher may have renewed, and the password for direct connections to
 * friends.
 */
const SECRETS = /\beyJ[\w.-]*|(?<=remote_pwd(?:=|%3D))[\w+/%]*/g;

/** The visible part of a line that was overwritten with carriage returns. */
const getVisibleText = (line: string): string =>
  stripVTControlCharacters(line)
    .split('\r')
    .findLast((part) => part.trim() !== '') ?? '';

/** Splits the output of the launcher and the game into lines. The launcher overwrites its progress in a single line. */
export class LauncherOutput {
  readonly #decoder = new StringDecoder('utf8');
  #incompleteLine = '';

  readonly #secrets: readonly string[];

  /** `secrets` are removed from all texts, because the launcher prints the game's command line and addresses. */
  constructor(secrets: readonly string[]) {
    this.#secrets = secrets.flatMap((secret) => [secret, encodeURIComponent(secret)]);
  }

  /** Returns the lines that are completed by these bytes. */
  take(bytes: Buffer): readonly string[] {
    return this.#split(this.#decoder.write(bytes));
  }

  /** Returns the last line, even if it is incomplete. */
  finish(): readonly string[] {
    return this.#split(`${this.#decoder.end()}\n`);
  }

  /** The latest progress; empty when the current line is not a progress line. */
  get progress(): string {
    return this.#incompleteLine.includes('\r') ? this.#clean(this.#incompleteLine) : '';
  }

  #split(text: string): readonly string[] {
    const lines = (this.#incompleteLine + text).split('\n');
    // Keeps only the last text, because a long download writes thousands of them into one line.
    this.#incompleteLine = (lines.pop() ?? '').replace(/^.*\r(?=[^\r]*\S)/s, '\r');
    return lines.map((line) => this.#clean(line)).filter(Boolean);
  }

  #clean(line: string): string {
    const text = this.#secrets.reduce(
      (result, secret) => result.replaceAll(secret, '[hidden]'),
      getVisibleText(line),
    );
    return text.replace(SECRETS, '[hidden]');
  }
}
