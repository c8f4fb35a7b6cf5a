import {
  mdiAccessPoint,
  mdiArrowCollapse,
  mdiArrowExpand,
  mdiContentDuplicate,
  mdiContentSaveOutline,
  mdiOpenInNew,
  mdiViewSplitVertical,
} from "@mdi/js";
import { createPathIcon } from "../kit/icons/create-icon.tsx";

export const DuplicateIcon = createPathIcon("DuplicateIcon", mdiContentDuplicate);
export const NewWindowIcon = createPathIcon("NewWindowIcon", mdiOpenInNew);
export const SplitViewIcon = createPathIcon("SplitViewIcon", mdiViewSplitVertical);
export const FocusModeIcon = createPathIcon("FocusModeIcon", mdiArrowExpand);
export const MinimizeFlowIcon = createPathIcon("MinimizeFlowIcon", mdiArrowCollapse);
export const BroadcastIcon = createPathIcon("BroadcastIcon", mdiAccessPoint);
export const SaveIcon = createPathIcon("SaveIcon", mdiContentSaveOutline);
