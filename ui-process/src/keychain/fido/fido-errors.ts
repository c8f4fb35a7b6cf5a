import { FIDO2_LIBRARY_MISSING } from "#shared/fido/devices.ts";
import { logger } from "#shared/logger/logger.ts";

const INTERNAL_ERROR = "An internal error occurred.";

const texts = new Map([
  ["PIN invalid", "The entered pin code is incorrect."],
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

export const messageOf = (error: unknown): string => String(Object(error).message);

/** What the user is told of a failure. One that has no explanation is reported. */
export function sanitizeAndLogFidoError(error: unknown): string {
  const text = texts.get(messageOf(error));
  if (!text) logger.exception(`Internal fido error occurred: ${messageOf(error)}`, error);
  return text ?? INTERNAL_ERROR;
}
