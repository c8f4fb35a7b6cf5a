/** How long a request to join a shared terminal waits, in milliseconds. */
export const MULTIPLAYER_REQUEST_TTL = 30_000;
/** How long the button shows that the link was copied, in milliseconds. */
export const DISPLAY_LINK_COPIED_TIMEOUT = 800;
/** Title of a shared terminal that has none of its own. */
export const MULTIPLAYER_TITLE = "Multiplayer";

export const INVARIANT_CONNECTION_AMOUNT_PER_TERMINAL_MESSAGE =
  "Found more than 1 multiplayer connections for single terminal connection";
export const INVARIANT_INVITE_LINK_MESSAGE =
  "Invite link should be always define, if Multiplayer is already started";
export const INVARIANT_TERMINAL_CONNECTION_MESSAGE =
  "Terminal connection is already persisted, when multiplayer is started";
export const INVARIANT_MULTIPLAYER_STARTED_MESSAGE =
  "HostPeerId is already set and Multiplayer is active on this stage";
export const INVARIANT_HOST_PEER_ID_STREAM_PROTOCOL_MESSAGE =
  'peerId is always set for the participant with "stream" protocol';
export const INVARIANT_OBSERVE_SHELL_OUTPUT_MESSAGE =
  "Shell should be ready and the shellOutputEmitter should be set, before Multiplayer can be started";
export const INVARIANT_CONTROL_OWNER_MESSAGE = "Control owner is always set for active Multiplayer";
