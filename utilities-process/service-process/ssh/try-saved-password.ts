/** How many servers may refuse a password before the others are spared it. One of them may just have another. */
const MOST_REFUSALS = 2;
/** How long a server may take to judge it. All other logins then go on: it may wait for its user. */
const PATIENCE_MS = 10_000;
/** A proxy refuses a login at once, while it can take long to tell that the host behind it is down. */
const PROXY_PATIENCE_MS = 3000;

/** Terminals that are opened together do not all begin at once, and a refusal can be quick. */
const TOGETHER_MS = 5000;

interface SavedLogin {
  username: string;
  password: string;
  /** The one to send it to. */
  server: string;
  isAtProxy?: boolean;
}

interface Account {
  /** Resolves once the server that judges the password has done so, to whether the others may be given it together. */
  trial?: Promise<boolean>;
  /** When each server has last refused it, on the clock of `performance`. */
  refusals: Map<string, number>;
}

const accounts = new Map<string, Account>();

/**
 * Waits until a login may send its saved password. Returns what to call with the server's verdict, or without one if it
 * will never be known; undefined if it was refused to other logins that began together with this one.
 *
 * Many logins begin together when a computer wakes up. A company's servers count wrong passwords for one account, and
 * lock that after a few. So one server judges a password first.
 */
export async function trySavedPassword(
  { username, password, server, isAtProxy = false }: SavedLogin,
  since: number,
): Promise<((isAccepted?: boolean) => void) | undefined> {
  const name = JSON.stringify([username, password, isAtProxy && server]);
  const account: Account = accounts.get(name) ?? { refusals: new Map() };
  accounts.set(name, account);
  let isFree = false;
  while (account.trial && !isFree) isFree = await account.trial;
  const refusals = [...account.refusals].filter(([, time]) => time > since - TOGETHER_MS);
  const isRefusedHere = refusals.some(([refusing]) => refusing === server);
  if (isRefusedHere || (!isFree && refusals.length >= MOST_REFUSALS)) return undefined;

  const { promise, resolve } = Promise.withResolvers<boolean>();
  const end = (isFree: boolean) => {
    if (account.trial === promise) delete account.trial;
    resolve(isFree);
  };
  if (!isFree) {
    account.trial = promise;
    setTimeout(end, isAtProxy ? PROXY_PATIENCE_MS : PATIENCE_MS, true).unref();
  }
  return (isAccepted) => {
    // No secret stays in memory for this that still holds.
    if (isAccepted) accounts.delete(name);
    if (isAccepted === false) account.refusals.set(server, performance.now());
    end(isAccepted === true);
  };
}
