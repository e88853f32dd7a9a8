import { StringDecoder } from 'node:string_decoder';
import { stripVTControlCharacters } from 'node:util';

/** Tokens of Microsoft and of the game, which the launcher may have renewed, and the password for the way to a friend. */
const SECRETS = /\beyJ[\w.-]*|(?<=remote_pwd=)[\w+/]*/g;

/** What a terminal would show of a line of which parts were written over. */
const visibleIn = (line: string): string =>
  stripVTControlCharacters(line)
    .split('\r')
    .findLast((part) => part.trim() !== '') ?? '';

/** Makes lines of what launcher and game write. The launcher writes its progress again and again onto one line. */
export class SaidTexts {
  readonly #decoder = new StringDecoder('utf8');
  #rest = '';

  /** `secrets` are taken out of every text: the launcher writes down with what it starts the game. */
  constructor(private readonly secrets: readonly string[]) {}

  /** Returns the lines that these bytes complete. */
  take(bytes: Buffer): readonly string[] {
    return this.#split(this.#decoder.write(bytes));
  }

  /** Returns the last line, which may lack its end. */
  finish(): readonly string[] {
    return this.#split(`${this.#decoder.end()}\n`);
  }

  /** The newest progress; empty when the line under way is none. */
  get progress(): string {
    return this.#rest.includes('\r') ? this.#clean(this.#rest) : '';
  }

  #split(text: string): readonly string[] {
    const lines = (this.#rest + text).split('\n');
    // A long download writes thousands of texts onto one line.
    this.#rest = (lines.pop() ?? '').replace(/^.*\r(?=[^\r]*\S)/s, '\r');
    return lines.map((line) => this.#clean(line)).filter(Boolean);
  }

  #clean(line: string): string {
    const text = this.secrets.reduce((said, secret) => said.replaceAll(secret, '[hidden]'), visibleIn(line));
    return text.replace(SECRETS, '[hidden]');
  }
}
