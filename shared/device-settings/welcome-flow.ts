import { LocalStorage } from "./local-storage.ts";

export const WELCOME_FLOW_SEEN_AT = "welcome_flow_seen_at";

/** The user has gone through the welcome flow on this device. */
export const markWelcomeFlowSeen = () => LocalStorage.setJsonItem(WELCOME_FLOW_SEEN_AT, new Date());
export const wasWelcomeFlowSeen = () => Boolean(LocalStorage.getItem(WELCOME_FLOW_SEEN_AT));
