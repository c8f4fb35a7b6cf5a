/** The result of an operation for which failing is an expected outcome. */
export type Result<Value, Failure = unknown> = Ok<Value> | Err<Failure>;
type Ok<Value> = { readonly ok: true; readonly value: Value };
export type Err<Failure> = { readonly ok: false; readonly error: Failure };

export const ok = <Value>(value: Value): Ok<Value> => ({ ok: true, value });
export const err = <Failure>(error: Failure): Err<Failure> => ({ ok: false, error });
export const isOk = <Value, Failure>(result: Result<Value, Failure>): result is Ok<Value> => result.ok;
export const isErr = <Value, Failure>(result: Result<Value, Failure>): result is Err<Failure> => !result.ok;

/** Returns the value. Unwrapping a failure is the caller's mistake and throws an error that names the cause. */
export function unwrap<Value>(result: Result<Value>): Value {
  if (result.ok) return result.value;
  throw new Error(`Read the value of a failed result: ${String(result.error)}`, { cause: result.error });
}

export function valueOr<Value>(result: Result<Value>, fallback: Value): Value {
  return result.ok ? result.value : fallback;
}

export function mapValue<Value, Mapped, Failure>(
  result: Result<Value, Failure>,
  map: (value: Value) => Mapped,
): Result<Mapped, Failure> {
  return result.ok ? ok(map(result.value)) : result;
}

export function attempt<Value>(work: () => Value): Result<Value> {
  try {
    return ok(work());
  } catch (error) {
    return err(error);
  }
}

/** Never rejects. */
export async function attemptAsync<Value>(work: () => Value | Promise<Value>): Promise<Result<Value>> {
  try {
    return ok(await work());
  } catch (error) {
    return err(error);
  }
}
