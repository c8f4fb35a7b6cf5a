type Limit = <Value>(work: () => Promise<Value>) => Promise<Value>;

/** So many listings, new folders or files are worked on at once: a distant host answers each late, but all together. */
const AT_ONCE = 32;

/** Starts work in the order in which it is handed in, and only so much of it at once. */
export function limitConcurrency(count = AT_ONCE): Limit {
  let free = count;
  const waiting = new Set<() => void>();
  // A set's iterator also visits what is added later, and taking the next one costs the same at any length.
  const queue = waiting.values();
  return async (work) => {
    if (free > 0) free--;
    else await new Promise<void>((resolve) => waiting.add(resolve));
    try {
      return await work();
    } finally {
      if (waiting.size === 0) {
        free++;
      } else {
        const next = queue.next().value!;
        waiting.delete(next);
        next();
      }
    }
  };
}
