/**
 * Reads this window's id from its page's address, with -1 when the address has none.
 */
function windowIdFromUrlSearchParams(query: URLSearchParams): number {
  return Number.parseInt(query.get("id") ?? "-1", 10);
}

const query = new URLSearchParams(location.search);

export const windowId = () => windowIdFromUrlSearchParams(query);
