/** How long a request to join a shared terminal waits, in milliseconds. */
export const MULTIPLAYER_REQUEST_TTL = 30_000;
/** How long the button shows that the link was copied, in milliseconds. */
export const DISPLAY_LINK_COPIED_TIMEOUT = 800;
/** Title of a shared terminal that has none of its own. */
export const MULTIPLAYER_TITLE = "Multiplayer";
