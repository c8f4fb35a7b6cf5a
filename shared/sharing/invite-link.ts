import { type LiveTerminalLink, parseLiveTerminalLink } from "../links/deeplink.ts";

export const INVITE_PAGE_PATH = "/terminal-multiplayer";
/** The address under which the program itself opens an invitation. */
export const LIVE_TERMINAL_DEEPLINK = "vellmar://live-terminals";

/** Everything stands in the fragment, which a browser never sends to the service. */
export function buildInviteLink(serviceAddress: string, link: LiveTerminalLink): string {
  const { peerId, terminalTitle, connectionId, version, password: pwd } = link;
  const fragment = new URLSearchParams({ peerId, terminalTitle, connectionId, version, pwd });
  return `${serviceAddress}${INVITE_PAGE_PATH}#${fragment}`;
}

/** Throws for a text that is not an absolute address, or lacks a parameter. */
export const readInviteLink = (text: string): LiveTerminalLink => parseLiveTerminalLink(new URL(text));
