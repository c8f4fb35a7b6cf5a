/** A new, hidden name for what stands in a folder of the user only for a while. */
export const temporaryName = () => `.vellmar-${crypto.randomUUID()}`;
