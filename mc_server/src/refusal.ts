/** A request that is turned down. Any route may throw one; the answer is `{error: <message>}` with its status. */
export class Refusal extends Error {
  override readonly name = 'Refusal';

  constructor(
    /** 400: bad input. 404: there is no such thing. 409: not while the game runs, or only while it does. */
    readonly status: 400 | 404 | 409,
    message: string,
  ) {
    super(message);
  }
}
