/** The type of a request channel: the window's arguments in order, and the host's answer. */
export interface Request<Args extends readonly unknown[], Answer> {
  readonly args: Args;
  readonly answer: Answer;
}
