/** Which kind of window this page is, "primary" or "preferences". */
export function windowTypeFromUrlSearchParams(query: URLSearchParams): string {
  const type = query.get("type");
  if (!type) throw new Error("Incorrect window type");
  return type;
}

export function windowIdFromUrlSearchParams(query: URLSearchParams): number {
  return Number.parseInt(query.get("id") ?? "-1", 10);
}

const query = new URLSearchParams(location.search);

export const windowType = () => windowTypeFromUrlSearchParams(query);
export const windowId = () => windowIdFromUrlSearchParams(query);
