import { SshError } from "./ssh-error.ts";

/** How the SSH package names each kind of algorithm, and how the user is told of it. */
const kinds: [name: RegExp, words: string][] = [
  [/key exchange algorithm$/, "key exchange method"],
  [/host key format$/, "host key type"],
  [/cipher$/, "encryption algorithm (cipher)"],
  [/MAC$/, "integrity algorithm (MAC)"],
  [/compression$/, "compression method"],
];

/** An algorithm's name as RFC 4251 allows it. Anything else that an unverified server sends is not shown. */
const algorithmName = /^[!-~]{1,64}$/;
const MOST_NAMES = 50;

/** Says what is missing if the error is that the server shares no algorithm with us; nothing for other errors. */
export function explainAlgorithmMismatch({ message }: Error, serverOffer: string[]): SshError | undefined {
  if (!message.startsWith("Handshake failed: no matching ")) return undefined;
  const kind = kinds.find(([name]) => name.test(message))?.[1] ?? "algorithm";
  const names = serverOffer.filter((name) => algorithmName.test(name)).slice(0, MOST_NAMES);
  return new SshError(
    `The server and Vellmar have no ${kind} in common. The server offers: ${names.join(", ") || "none"}`,
    2,
  );
}
