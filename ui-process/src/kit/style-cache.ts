import createCache from "@emotion/cache";

/**
 * The single cache for generated styles, the library's and ours, so that a class passed to a library component
 * overrides the component's own. The page only allows styles with its nonce, which is read from an element that
 * came with the page.
 */
export const styleCache = createCache({
  key: "kit",
  nonce: document.querySelector<HTMLElement>("[nonce]")?.nonce,
  // Inserts rules through the CSSOM instead of text nodes: the same in every build, and much faster.
  speedy: true,
});
