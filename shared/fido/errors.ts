import { registerIpcError } from "../codec/errors.ts";

export class WindowsHelloUnavailable extends Error {
  override name = "WindowsHelloUnavailable";
  /** The platform's own error text. */
  reason: string | undefined;

  constructor(reason?: string) {
    super("Windows Hello is not available on this device");
    this.reason = reason;
  }

  /** A rejection handler for callers that expect machines without Windows Hello. */
  static swallow(error: unknown): WindowsHelloUnavailable {
    if (error instanceof WindowsHelloUnavailable) return error;
    throw error;
  }
}

export class CancelledByUser extends Error {
  override name = "CancelledByUser";

  constructor() {
    super("Cancelled by user");
  }
}

for (const errorClass of [WindowsHelloUnavailable, CancelledByUser]) registerIpcError(errorClass);
