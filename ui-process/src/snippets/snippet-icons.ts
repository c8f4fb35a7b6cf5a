/*
 * Turns Material Design icon paths into the named icon components that the snippet screen and its
 * menus draw.
 */
import { mdiCreation, mdiHistory, mdiPackageVariantClosed, mdiPlayOutline } from "@mdi/js";
import { createPathIcon } from "../kit/index.ts";

export const PackageIcon = createPathIcon("PackageIcon", mdiPackageVariantClosed);
export const HistoryIcon = createPathIcon("HistoryIcon", mdiHistory);
export const RunIcon = createPathIcon("RunIcon", mdiPlayOutline);
export const AiIcon = createPathIcon("AiIcon", mdiCreation);
