import { LocalStorage } from "./local-storage.ts";

const SEEN_AT = "welcome_flow_seen_at";

/** The user has gone through the welcome flow on this device. */
export const markWelcomeFlowSeen = () => LocalStorage.setJsonItem(SEEN_AT, new Date());
export const wasWelcomeFlowSeen = () => Boolean(LocalStorage.getItem(SEEN_AT));
