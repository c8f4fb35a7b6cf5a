import {
  mdiAccount,
  mdiAccountMultipleOutline,
  mdiBell,
  mdiKeyboardOutline,
  mdiKeyboardReturn,
  mdiLinkVariant,
} from "@mdi/js";
import { createPathIcon } from "../kit/icons/create-icon.tsx";

export const SharingIcon = createPathIcon("SharingIcon", mdiAccountMultipleOutline);
export const GuestIcon = createPathIcon("GuestIcon", mdiAccount);
export const KeyboardIcon = createPathIcon("KeyboardIcon", mdiKeyboardOutline);
export const EnterKeyIcon = createPathIcon("EnterKeyIcon", mdiKeyboardReturn, 10);
export const BellIcon = createPathIcon("BellIcon", mdiBell, 12);
export const LinkIcon = createPathIcon("LinkIcon", mdiLinkVariant, 13);
