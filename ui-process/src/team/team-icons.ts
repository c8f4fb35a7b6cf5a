/*
 * Wraps Material Design icon paths as components for the team screens, each created once when the
 * module loads and given its own name as the first argument.
 */
import {
  mdiAccountMultiplePlusOutline,
  mdiArrowRight,
  mdiBellOutline,
  mdiChevronRight,
  mdiLinkVariant,
} from "@mdi/js";
import { createPathIcon } from "../kit/icons/create-icon.tsx";

export const CollaborateIcon = createPathIcon("CollaborateIcon", mdiAccountMultiplePlusOutline);
export const RemindIcon = createPathIcon("RemindIcon", mdiBellOutline);
export const InvitationLinkIcon = createPathIcon("InvitationLinkIcon", mdiLinkVariant);
export const ChevronRightIcon = createPathIcon("ChevronRightIcon", mdiChevronRight);
export const ArrowRightIcon = createPathIcon("ArrowRightIcon", mdiArrowRight);
