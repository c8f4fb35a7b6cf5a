/** Throws if a condition that must hold does not. */
export function invariant(condition: unknown): asserts condition {
  if (!condition) throw new Error("Invariant failed");
}
