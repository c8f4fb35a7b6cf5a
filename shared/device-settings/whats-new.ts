import { LocalStorage } from "./local-storage.ts";

export const WHATS_NEW_SEEN = "whats_new_seen";

/** The announcement's properties in analytics events. */
export const whatsNewPromotion = { promotionLocation: "Vault Tab", promotionType: "What's New" };

/** The user has read the announcement, or has only just signed up, so that nothing in it is new to them. */
export const markWhatsNewSeen = () => LocalStorage.setJsonItem(WHATS_NEW_SEEN, true);
export const isWhatsNewDue = () => !LocalStorage.getItem(WHATS_NEW_SEEN);
