import { useCallback, useEffect, useRef } from "react";

/** The waiting component has unmounted, so there is no outcome to show. */
export class CanceledPromiseError extends Error {
  override name = "CanceledPromiseError";
  ignorable = true;
}

/** Returns a function that wraps promises; those still pending when the component unmounts are rejected. */
export function useCancelablePromise() {
  const pending = useRef(new Set<(reason: Error) => void>());

  useEffect(() => {
    const waiting = pending.current;
    return () => {
      for (const reject of waiting) reject(new CanceledPromiseError());
      waiting.clear();
    };
  }, []);

  return useCallback(<Result>(promise: Promise<Result>): Promise<Result> => {
    const { promise: wrapped, resolve, reject } = Promise.withResolvers<Result>();
    pending.current.add(reject);
    promise.then(resolve, reject).finally(() => pending.current.delete(reject));
    return wrapped;
  }, []);
}
