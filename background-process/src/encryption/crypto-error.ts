import { type CryptoErrorCode, type CryptoSystem, errorCodes } from "#native/libvellmar/crypto.ts";
import { SafeToLogError } from "#shared/errors.ts";
import { CryptorVersion } from "./cipher-text.ts";

/** Which record a failure concerns, and what was tried. */
interface CryptoErrorContext {
  /** The entity name of the record, or "Connection" for an item of the connection history. */
  kind?: string;
  id: number | null;
  local_id: number;
  message: string;
  operation: "encrypt" | "decrypt";
  cryptorVersion?: CryptorVersion;
}

/**
 * A value that could not be encrypted or decrypted. Cryptors return it instead of throwing, so that one damaged
 * value does not affect the others. Check with `CryptoError.is` before storing or sending a result.
 */
export class CryptoError extends SafeToLogError {
  override name = "CryptoError";
  cryptorVersion: CryptorVersion;
  parentError: unknown;
  errorContext?: CryptoErrorContext[];

  constructor(message: string, cryptorVersion: CryptorVersion, parentError?: unknown) {
    super(message);
    this.cryptorVersion = cryptorVersion;
    this.parentError = parentError;
  }

  static is(value: unknown): value is CryptoError {
    return value instanceof CryptoError;
  }

  withContext(context: CryptoErrorContext): this {
    this.errorContext = [...(this.errorContext ?? []), context];
    return this;
  }

  /** Empty, so that a view shows nothing in place of a value that cannot be decrypted. */
  override toString(): string {
    return "";
  }
}

/** The failures of many records, joined into one. */
export class AggregatedCryptoError extends CryptoError {
  override name = "AggregatedCryptoError";

  constructor(errors: readonly CryptoError[]) {
    super("Crypto Error occurred in entries", CryptorVersion.unknown);
    this.errorContext = errors.flatMap(({ errorContext, message, cryptorVersion }): CryptoErrorContext[] =>
      errorContext?.length
        ? errorContext
        : [
            {
              message: `context not set. ${message}`,
              id: 0,
              local_id: 0,
              cryptorVersion,
              operation: "encrypt",
            },
          ],
    );
  }
}

const errorTexts: Record<CryptoErrorCode, string> = {
  [errorCodes["crypto::Error::None"]]: "no error",
  [errorCodes["crypto::Error::UnknownVersion"]]: "unknown version",
  [errorCodes["crypto::Error::UnsupportedVersion"]]: "unsupported version",
  [errorCodes["crypto::Error::RNCryptorVersion"]]: "rncryptor version",
  [errorCodes["crypto::Error::IncorrectSecretKeySize"]]: "incorrect secret key size",
  [errorCodes["crypto::Error::IncorrectPublicKeySize"]]: "incorrect public key size",
  [errorCodes["crypto::Error::IncorrectPrivateKeySize"]]: "incorrect private key size",
  [errorCodes["crypto::Error::IncorrectSaltSize"]]: "incorrect salt size",
  [errorCodes["crypto::Error::Unknown"]]: "unknown error",
  [errorCodes["crypto::Error::NoEngine"]]: "no engine",
  [errorCodes["crypto::Error::IncompleteCiphertext"]]: "incomplete ciphertext",
};

export function describeCryptoErrorCode(code: number): string {
  return errorTexts[code as CryptoErrorCode] ?? "unspecified error";
}

/** The last error of a crypto system, if any. Right after construction, it tells whether the keys are usable. */
export function cryptoErrorFromLastError(
  system: CryptoSystem,
  version: CryptorVersion,
): CryptoError | undefined {
  const code = system.getLastError();
  return code === errorCodes["crypto::Error::None"]
    ? undefined
    : new CryptoError(describeCryptoErrorCode(code), version);
}

/** Throws a `CryptoError`, for callers that cannot continue without the value. */
export function orRaise<Value>(outcome: Value | CryptoError): Value {
  if (CryptoError.is(outcome)) throw outcome;
  return outcome;
}
