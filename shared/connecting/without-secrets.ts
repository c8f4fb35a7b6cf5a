const secretFields = new Set(["password", "passphrase", "private_key", "secretKey"]);
const MARK = "(set)";

/**
 * A plain copy for actions that every process receives. It shows that there is a password or a key, but not its
 * value: what the user typed to log in is only for the process that logs in.
 */
export function withoutSecrets<Value>(record: Value): Value {
  return copy(record) as Value;
}

function copy(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(copy);
  if (typeof value !== "object" || value === null || value instanceof Date || value instanceof Map)
    return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, field]) => [
      name,
      secretFields.has(name) && field ? MARK : copy(field),
    ]),
  );
}
