import { endpoints } from "#shared/endpoints.ts";

const PATIENCE_MS = 15_000;

/** The breach service's list of hashes that begin with these five digits. */
export async function fetchBreachedHashes(prefix: string): Promise<string> {
  if (!endpoints.breachCheck || !/^[0-9A-F]{5}$/.test(prefix)) throw new Error("There is nothing to ask.");
  const response = await fetch(`${endpoints.breachCheck}/range/${prefix}`, {
    // Padded, the answer's length says nothing about the prefix.
    headers: { "add-padding": "true" },
    signal: AbortSignal.timeout(PATIENCE_MS),
  });
  if (!response.ok) throw new Error(`The breach service has answered ${response.status}.`);
  return response.text();
}
