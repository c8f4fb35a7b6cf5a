import { withConnectionPath } from "../records/connection-path.ts";
import { Host } from "../records/host.ts";
import type { Protocol } from "../records/protocols.ts";

/** The options of `ssh` that take a value. */
const optionsWithValue = new Set("BbcDEeFIiJLlmOoPpQRSWw");

/** The host that a line such as "ssh user@address -p 2222" names. Its address is empty when the line names none. */
export function parseQuickConnectHost(text: string, { parseAsSsh = false } = {}): Host {
  const { positional, portText } = readWords(text.trim().split(/\s+/));
  const isSsh = positional[0] === "ssh";
  const [first = "", second] = (positional[isSsh ? 1 : 0] ?? "").split("@");
  const username = second === undefined ? "" : first;
  const port = /^\d+$/.test(portText) ? Number(portText) : null;
  return new Host({
    address: second ?? first,
    ssh_config: { port, identity: username ? { is_visible: false, username } : null },
    telnet_config: isSsh || parseAsSsh ? null : { port },
  });
}

function readWords(words: string[]): { positional: string[]; portText: string } {
  const positional: string[] = [];
  let portText = "";
  for (let word = words.shift(); word !== undefined; word = words.shift()) {
    if (!word.startsWith("-")) positional.push(word);
    if (!/^-[^-]/.test(word)) continue;
    // Options can share a word, as in "-vp2222": the first one that takes a value takes the rest, or the next word.
    const index = word.split("").findIndex((letter) => optionsWithValue.has(letter));
    if (index === -1) continue;
    const value = word.slice(index + 1) || (words.shift() ?? "");
    if (word[index] === "p") portText = value;
  }
  return { positional, portText };
}

/** The protocol of a host when the user has chosen none. Null leaves the choice to the connection. */
export function getHostDefaultConnectAction(host: Host): Protocol | null {
  const [action = null] = host.actions;
  if (Boolean(host.ssh_config) === Boolean(host.telnet_config)) return null;
  const hasChain = withConnectionPath(host, []).getHostChainCount() > 0;
  return action === "mosh" && hasChain ? null : action;
}
