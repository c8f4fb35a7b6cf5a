/**
 * Carries a name of its own and an ignorable flag.
 */
export class LoggedOutError extends Error {
  override name = "LoggedOutError";
  ignorable = true;
}
