import { WRONG_PIN } from "#shared/fido/explain-failure.ts";

/** The messages by which callers recognise a failure, for the library's status codes, which are those of CTAP. */
const texts: Record<number, string> = {
  1: "Unsupported command",
  5: "Timeout is over",
  34: "Device not found",
  40: "Key store is full",
  43: "Unsupported option",
  46: "Device not found",
  47: "Timeout is over",
  49: WRONG_PIN,
  50: "Authentication blocked",
  51: WRONG_PIN,
  52: "Authentication blocked",
  53: "PIN is not set",
  54: "PIN required",
  58: "Timeout is over",
  [-1]: "Communication with device is interrupted",
  [-2]: "Communication with device is interrupted",
};

/** `pinAttempts` tells how often the PIN may still be wrong, if the failure has to do with it. */
export function fidoError(status: number, pinAttempts?: number): Error {
  const error = new Error(texts[status] ?? "An internal error occurred");
  return pinAttempts === undefined ? error : Object.assign(error, { pinAttempts });
}
