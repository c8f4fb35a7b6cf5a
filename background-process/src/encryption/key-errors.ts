import { SafeToLogError } from "#shared/errors.ts";

export class MissingPersonalV3CredentialsError extends SafeToLogError {
  override name = "MissingPersonalV3CredentialsError";

  constructor() {
    super("The personal v3 credentials are not stored");
  }
}

/** The personal key is not here, or is not the one that the server holds: the user has to sign in again. */
export class MissingPersonalKeyError extends SafeToLogError {
  override name = "MissingPersonalKeyError";

  constructor() {
    super("The personal key cannot be confirmed");
  }
}

export class MissingTeamKeyPairError extends SafeToLogError {
  override name = "MissingTeamKeyPairError";
}
