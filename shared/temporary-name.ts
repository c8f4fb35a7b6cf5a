const PREFIX = ".vellmar-";

/** A new, hidden name for what stands in a folder of the user only for a while. */
export const temporaryName = () => `${PREFIX}${crypto.randomUUID()}`;

export const isTemporaryName = (name: string): boolean => name.startsWith(PREFIX);
