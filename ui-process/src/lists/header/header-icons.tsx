/*
 * Defines the icons of the header's buttons and menus, one drawn by hand and the others from
 * Material Design paths.
 */
import {
  mdiSortAlphabeticalAscending,
  mdiSortAlphabeticalDescending,
  mdiSortCalendarAscending,
  mdiSortCalendarDescending,
  mdiTag,
} from "@mdi/js";
import { createIcon, createPathIcon } from "../../kit/icons/create-icon.tsx";

/**
 * Squares of 6 at the offsets 0 and 8 fill the box exactly, as 8 + 6 = 14, with a gap of 2 between
 * them.
 */
export const GridViewIcon = createIcon(
  "GridViewIcon",
  { width: 14, height: 14, fill: "currentColor" },
  [0, 8].flatMap((x) =>
    [0, 8].map((y) => <rect key={`${x} ${y}`} x={x} y={y} width={6} height={6} rx={1.5} />),
  ),
);

export const AToZIcon = createPathIcon("AToZIcon", mdiSortAlphabeticalAscending, 16);
export const ZToAIcon = createPathIcon("ZToAIcon", mdiSortAlphabeticalDescending, 16);
/**
 * Newest first runs from late dates to early ones, hence the descending calendar.
 */
export const NewestFirstIcon = createPathIcon("NewestFirstIcon", mdiSortCalendarDescending, 16);
export const OldestFirstIcon = createPathIcon("OldestFirstIcon", mdiSortCalendarAscending, 16);
export const TagIcon = createPathIcon("TagIcon", mdiTag);
