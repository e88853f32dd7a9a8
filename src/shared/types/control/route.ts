import type { Failure } from '../../texts/failures';

/**
 * The type of a route: its answer, and its input besides the parameters in the path. Everything is JSON, except
 * bytes.
 */
export interface Route<Answer, Body = undefined, Query = undefined> {
  readonly answer: Answer;
  readonly body: Body;
  readonly query: Query;
}

/** The `:parameters` of a path, by name. */
export type PathParams<Path extends string> = Path extends `${string}:${infer Name}/${infer Rest}`
  ? { readonly [Key in Name]: string | number } & PathParams<`/${Rest}`>
  : Path extends `${string}:${infer Name}`
    ? { readonly [Key in Name]: string | number }
    : unknown;

/** The answer to a refused request, and the result of a failed job. */
export interface ControlRefusal {
  readonly error: string;
  /** The failure for the player, if the service knows one. */
  readonly failure?: Failure;
}

export interface Done {
  readonly success: true;
}
