export const PORTAL_PATH = "/productboard/";

/** The pages of the portal for feature requests that the program leads to. */
export const portalPages = ["main", "keywords highlighting"] as const;
