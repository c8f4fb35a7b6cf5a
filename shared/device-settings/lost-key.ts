/**
 * Why this device's records cannot be decrypted: their key is gone, or another one is in its place, or it lies in a key
 * store, which this session does not have.
 */
export type LostKeyProblem = "missing" | "unfit" | "storeless";

/** The answer of a user who has brought the key back. */
export const TRY_AGAIN = "try-again";
