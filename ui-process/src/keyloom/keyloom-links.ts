/*
 * Reads the address of the Keyloom site from the store and opens a user's profile or the site's
 * front page through `openExternal`, with the site passed in by the caller.
 */
import { useSelector } from "react-redux";
import { getKeyloomProfileLink, keyloomSiteSelector } from "#shared/state/vault-keyloom-profiles.ts";
import { openExternal } from "../base/desktop/open-external.ts";

export const useKeyloomSite = (): string => useSelector(keyloomSiteSelector);

export function openKeyloomProfile(site: string, username: string): void {
  openExternal({ title: `Keyloom - ${username}`, url: getKeyloomProfileLink(site, username) });
}

export function openKeyloomLandingPage(site: string): void {
  openExternal({ title: "Keyloom", url: `${site}/` });
}
