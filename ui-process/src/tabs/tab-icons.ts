/*
 * Builds named icon components from Material Design path data through the shared helper, once when
 * the module loads, so that views can use them like any other component.
 */
import {
  mdiAccessPoint,
  mdiArrowCollapse,
  mdiArrowExpand,
  mdiContentSaveOutline,
  mdiViewSplitVertical,
} from "@mdi/js";
import { createPathIcon } from "../kit/icons/create-icon.tsx";

export const SplitViewIcon = createPathIcon("SplitViewIcon", mdiViewSplitVertical);
export const FocusModeIcon = createPathIcon("FocusModeIcon", mdiArrowExpand);
export const MinimizeFlowIcon = createPathIcon("MinimizeFlowIcon", mdiArrowCollapse);
export const BroadcastIcon = createPathIcon("BroadcastIcon", mdiAccessPoint);
export const SaveIcon = createPathIcon("SaveIcon", mdiContentSaveOutline);
