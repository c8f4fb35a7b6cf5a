/*
 * Turns path data from the Material Design Icons package into icon components for the forms of
 * hosts and groups. They are created once, when the module loads, and not while rendering: a
 * component made anew at each render would be a new type to React, which would then remount the
 * icon every time.
 */
import {
  mdiBackspaceOutline,
  mdiFolderOutline,
  mdiFolderPlusOutline,
  mdiKeyChainVariant,
  mdiLinkVariant,
  mdiServerNetworkOutline,
  mdiSwapHorizontal,
  mdiTagOutline,
  mdiTranslate,
  mdiVariable,
  mdiWifi,
} from "@mdi/js";
import { createPathIcon } from "../../kit/index.ts";

export const GroupIcon = createPathIcon("GroupIcon", mdiFolderOutline);
export const NewGroupIcon = createPathIcon("NewGroupIcon", mdiFolderPlusOutline);
export const TagIcon = createPathIcon("TagIcon", mdiTagOutline);
export const BackspaceIcon = createPathIcon("BackspaceIcon", mdiBackspaceOutline);
export const AgentIcon = createPathIcon("AgentIcon", mdiKeyChainVariant);
export const ChainIcon = createPathIcon("ChainIcon", mdiLinkVariant);
export const ProxyIcon = createPathIcon("ProxyIcon", mdiServerNetworkOutline);
export const VariableIcon = createPathIcon("VariableIcon", mdiVariable);
export const CharsetIcon = createPathIcon("CharsetIcon", mdiTranslate);
export const MoshIcon = createPathIcon("MoshIcon", mdiWifi);
export const ConnectIcon = createPathIcon("ConnectIcon", mdiSwapHorizontal);
