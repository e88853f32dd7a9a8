/** One request channel: what the window passes, in order, and what the host answers. */
export interface Request<Args extends readonly unknown[], Answer> {
  readonly args: Args;
  readonly answer: Answer;
}
