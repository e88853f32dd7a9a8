/** A refused request. Any route may throw one; the answer is `{error: <message>}` with its status. */
export class Refusal extends Error {
  override readonly name = 'Refusal';

  constructor(
    /** 400: bad input. 404: not found. 409: impossible while the game runs, or only possible then. */
    readonly status: 400 | 404 | 409,
    message: string,
  ) {
    super(message);
  }
}
