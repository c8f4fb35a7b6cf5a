/** How many servers may refuse a password before the others are spared it. One of them may just have another. */
const MOST_REFUSALS = 2;
/** A server may take long to judge it, or wait for its user. All other logins then go on. */
const PATIENCE_MS = 10_000;

interface Account {
  /** Resolves once the server that judges the password has done so, to whether the others may be given it together. */
  trial?: Promise<boolean>;
  /** The latest ones, on the clock of `performance`. */
  refusals: number[];
}

const accounts = new Map<string, Account>();

/**
 * Waits until a login may send its saved password. Returns what to call with the server's verdict, or without one if it
 * will never be known; undefined if other servers have refused the password since the login began.
 *
 * Many logins begin together when a computer wakes up. A company's servers count wrong passwords for one account, and
 * lock that after a few. So one server judges a password first.
 */
export async function trySavedPassword(
  username: string,
  password: string,
  since: number,
): Promise<((isAccepted?: boolean) => void) | undefined> {
  const name = JSON.stringify([username, password]);
  const account = accounts.get(name) ?? { refusals: [] };
  accounts.set(name, account);
  let isFree = false;
  while (account.trial && !isFree) isFree = await account.trial;
  if (!isFree && account.refusals.filter((time) => time > since).length >= MOST_REFUSALS) return undefined;

  const { promise, resolve } = Promise.withResolvers<boolean>();
  const end = (isFree: boolean) => {
    if (account.trial === promise) delete account.trial;
    resolve(isFree);
  };
  if (!isFree) {
    account.trial = promise;
    setTimeout(end, PATIENCE_MS, true).unref();
  }
  return (isAccepted) => {
    // No secret stays in memory for this that still holds.
    if (isAccepted) accounts.delete(name);
    if (isAccepted === false)
      account.refusals = [performance.now(), ...account.refusals].slice(0, MOST_REFUSALS);
    end(isAccepted === true);
  };
}
