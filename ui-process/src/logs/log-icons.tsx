/*
 * Builds the icons of the logs from Material Design path data.
 */
import { mdiAccountOutline, mdiArrowDown, mdiBookmark, mdiBookmarkOutline, mdiHistory } from "@mdi/js";
import { createPathIcon } from "../kit/icons/create-icon.tsx";

export const SessionLogIcon = createPathIcon("SessionLogIcon", mdiHistory);
export const NoAccountIcon = createPathIcon("NoAccountIcon", mdiAccountOutline, 18);
/**
 * Points down as drawn; the grid header mirrors it when the oldest logs come first.
 */
export const DirectionIcon = createPathIcon("DirectionIcon", mdiArrowDown);
export const FilledBookmarkIcon = createPathIcon("FilledBookmarkIcon", mdiBookmark, 16);
export const OutlinedBookmarkIcon = createPathIcon("OutlinedBookmarkIcon", mdiBookmarkOutline, 16);
