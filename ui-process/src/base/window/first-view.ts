/** Resolves once the window's first view is on the page, which everything that can wait would only delay. */
export const firstView = Promise.withResolvers<void>();
