/**
 * Lets code outside a promise's executor settle it, as `startBrowser` does when the error output
 * reports a forbidding policy.
 */
export interface Deferred<Value> {
  readonly promise: Promise<Value>;
  readonly resolve: (value: Value) => void;
  readonly reject: (error: Error) => void;
}

/** A promise with its `resolve` and `reject` functions. */
export function deferred<Value>(): Deferred<Value> {
  let settle: Omit<Deferred<Value>, 'promise'> | undefined;
  const promise = new Promise<Value>((resolve, reject) => {
    settle = { resolve, reject };
  });
  // The executor has already run inside the constructor, so `settle` is set. The compiler cannot
  // see that, hence the cast.
  return { promise, ...(settle as unknown as Omit<Deferred<Value>, 'promise'>) };
}
