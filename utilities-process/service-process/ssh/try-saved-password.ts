interface Trials {
  /** How many servers may refuse the secret before the other logins are spared it. */
  mostRefusals: number;
  /** How long a server may take to judge it, in milliseconds. All other logins then go on. */
  patience: number;
}

/** One of the servers may just have another password. A server may also wait for its user. */
const ofServers: Trials = { mostRefusals: 2, patience: 10_000 };
/** A proxy refuses a login at once, while it can take long to tell that the host behind it is down. */
const ofProxy: Trials = { mostRefusals: 1, patience: 3000 };

/** Terminals that are opened together do not all begin at once, and a refusal can be quick. */
const TOGETHER_MS = 5000;

interface Account {
  /** Resolves once the server that judges the password has done so, to whether the others may be given it together. */
  trial?: Promise<boolean>;
  /** The latest ones, on the clock of `performance`. */
  refusals: number[];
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
  { username, password, proxy }: { username: string; password: string; proxy?: string },
  since: number,
): Promise<((isAccepted?: boolean) => void) | undefined> {
  const { mostRefusals, patience } = proxy ? ofProxy : ofServers;
  const name = JSON.stringify([username, password, proxy]);
  const account = accounts.get(name) ?? { refusals: [] };
  accounts.set(name, account);
  let isFree = false;
  while (account.trial && !isFree) isFree = await account.trial;
  if (!isFree && account.refusals.filter((time) => time > since - TOGETHER_MS).length >= mostRefusals)
    return undefined;

  const { promise, resolve } = Promise.withResolvers<boolean>();
  const end = (isFree: boolean) => {
    if (account.trial === promise) delete account.trial;
    resolve(isFree);
  };
  if (!isFree) {
    account.trial = promise;
    setTimeout(end, patience, true).unref();
  }
  return (isAccepted) => {
    // No secret stays in memory for this that still holds.
    if (isAccepted) accounts.delete(name);
    if (isAccepted === false)
      account.refusals = [performance.now(), ...account.refusals].slice(0, mostRefusals);
    end(isAccepted === true);
  };
}
