/** An error as it crosses to another process: its texts and every other own data field. */
export interface SerializedError {
  name: string;
  message: string;
  stack?: string;
  [field: string]: unknown;
}

type ErrorClass = new () => Error;

const classes = new Map<string, ErrorClass>();

/** From now on, errors with this name are decoded as this class in this process. */
export function registerIpcError(errorClass: ErrorClass): void {
  classes.set(new errorClass().name, errorClass);
}

export function serializeIpcError(error: Error): SerializedError {
  const { name, message, stack, cause } = error;
  return { ...error, ...(cause === undefined ? {} : { cause }), name, message, stack };
}

export function deserializeIpcError({ name, message, ...fields }: SerializedError): Error {
  const error = new Error(message);
  const errorClass = classes.get(name);
  // The class's constructor is not called, because its parameters may be something other than a message.
  if (errorClass) Object.setPrototypeOf(error, errorClass.prototype);
  for (const [field, value] of Object.entries(fields)) {
    Object.defineProperty(error, field, {
      value,
      writable: true,
      configurable: true,
      enumerable: field !== "stack" && field !== "cause",
    });
  }
  if (errorClass && error.name !== name) Object.assign(error, { name });
  return error;
}

for (const errorClass of [Error, TypeError, RangeError, ReferenceError]) registerIpcError(errorClass);
