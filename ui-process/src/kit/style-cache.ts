import createCache from "@emotion/cache";

/**
 * The one place where styles made in code go, the library's and ours, so that a class given to a component of
 * the library wins over the component's own. The page allows only styles that carry its nonce, which any
 * element that came with the page can tell.
 */
export const styleCache = createCache({
  key: "kit",
  nonce: document.querySelector<HTMLElement>("[nonce]")?.nonce,
  // One rule a call instead of one text node: the same in every build, and much faster.
  speedy: true,
});
