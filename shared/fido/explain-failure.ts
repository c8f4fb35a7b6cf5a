import { FIDO2_LIBRARY_MISSING } from "./devices.ts";

/** What is wrong with the PIN that was entered; another one may be right. */
export const WRONG_PIN = "PIN invalid";

const texts = new Map([
  [WRONG_PIN, "The entered pin code is incorrect."],
  ["Authentication blocked", "The device was blocked. Please re-connect it to reset block."],
  ["PIN is not set", "The pin code must be set before proceeding."],
  ["Timeout is over", "Timeout reached. Please try again."],
  ["Key store is full", "The limit of resident keys is reached on the device."],
  ["Device not found", "The device was disconnected. Please connect the device to retry."],
  [
    "Communication with device is interrupted",
    "Cannot receive data from the device. Please re-connect the device to retry.",
  ],
  [FIDO2_LIBRARY_MISSING, "Security keys need the library libfido2. Please install it and retry."],
]);

/** The failure of a security key in words for the user; undefined if it is none that a user can do something about. */
export function explainFidoFailure({
  message,
  pinAttempts,
}: {
  message: string;
  pinAttempts?: number;
}): string | undefined {
  if (pinAttempts === 0) return "The device was blocked by too many wrong pin codes. It must be reset.";
  const text = texts.get(message);
  if (message !== WRONG_PIN || !pinAttempts) return text;
  return `${text} ${pinAttempts} ${pinAttempts === 1 ? "attempt" : "attempts"} left.`;
}
