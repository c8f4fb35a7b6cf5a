export interface EnvVariable {
  name: string;
  value: string;
}

/** Parses the variables from their stored text. Returns null if that is not a JSON object. */
export function parseEnvVariables(text: string | null | undefined): EnvVariable[] | null {
  const variables = readJson(text);
  if (typeof variables !== "object" || variables === null || Array.isArray(variables)) return null;
  return Object.entries(variables).map(([name, value]) => ({
    name,
    value: typeof value === "string" ? value : "",
  }));
}

export function stringifyEnvVariables(variables: readonly EnvVariable[] | null | undefined): string {
  return JSON.stringify(Object.fromEntries((variables ?? []).map(({ name, value }) => [name, value])));
}

function readJson(text: string | null | undefined): unknown {
  try {
    return text ? JSON.parse(text) : null;
  } catch {
    return null;
  }
}
