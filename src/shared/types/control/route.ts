import type { Failure } from '../../texts/failures';

/**
 * One route of the control service: what it answers, and what it takes besides the parameters that stand in its path.
 * Everything is JSON, except bytes.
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

/** What a refused request is answered, and how a job ends that has failed. */
export interface ControlRefusal {
  readonly error: string;
  /** What the player is told, where the service knows. */
  readonly failure?: Failure;
}

export interface Done {
  readonly success: true;
}
