/** How long a server may take to judge a password. It may also wait for its user, and then holds up nobody else. */
const PATIENCE_MS = 5000;
/** Terminals that are opened together do not all begin at once, and a refusal can be quick. */
const TOGETHER_MS = 5000;

type Judge = (isAccepted?: boolean) => void;

/** How a password fares, at one server or at all of them. */
interface Trials {
  /** Resolves once the server that judges the password has done so, to whether the others may be given it together. */
  current?: Promise<boolean>;
  /** When it was last refused, on the clock of `performance`. */
  refusals: number[];
}

const trials = new Map<string, Trials>();

/**
 * Waits until a login may send its saved password to a server or a proxy. Returns what to call with the verdict, or
 * without one if that will never be known; undefined if this server or two others have just refused the password.
 *
 * Many logins begin together when a computer wakes up. A company's servers count wrong passwords for one account, and
 * lock that after a few. So one server judges a password first, and each server judges it once before all terminals
 * send it there.
 */
export async function trySavedPassword(
  { username, password, server }: { username: string; password: string; server: string },
  since: number,
): Promise<Judge | undefined> {
  // One of the servers may just have another password.
  const judgeForAll = await awaitTurn([username, password], since, 2);
  if (!judgeForAll) return undefined;
  const judgeHere = await awaitTurn([username, password, server], since, 1);
  if (!judgeHere) {
    judgeForAll();
    return undefined;
  }
  return (isAccepted) => {
    judgeHere(isAccepted);
    judgeForAll(isAccepted);
  };
}

async function awaitTurn(key: string[], since: number, mostRefusals: number): Promise<Judge | undefined> {
  const name = JSON.stringify(key);
  const known = trials.get(name) ?? { refusals: [] };
  trials.set(name, known);
  let isFree = false;
  while (known.current && !isFree) isFree = await known.current;
  if (!isFree && known.refusals.filter((time) => time > since - TOGETHER_MS).length >= mostRefusals)
    return undefined;

  const { promise, resolve } = Promise.withResolvers<boolean>();
  const end = (isFree: boolean) => {
    if (known.current === promise) delete known.current;
    resolve(isFree);
  };
  if (!isFree) {
    known.current = promise;
    setTimeout(end, PATIENCE_MS, true).unref();
  }
  return (isAccepted) => {
    // No secret stays in memory for this that still holds.
    if (isAccepted) trials.delete(name);
    if (isAccepted === false) known.refusals = [performance.now(), ...known.refusals].slice(0, mostRefusals);
    end(isAccepted === true);
  };
}
