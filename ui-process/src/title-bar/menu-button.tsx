import { mdiMenu } from "@mdi/js";
import type { MouseEvent } from "react";
import { useDispatch } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { WINDOWS_MODULE } from "#shared/channels.ts";
import { loadFromBridge } from "../../../page-bridge/load-from-bridge.ts";
import { IconButton } from "../kit/buttons/icon-button.tsx";
import { createPathIcon } from "../kit/icons/create-icon.tsx";

const MenuIcon = createPathIcon("MenuIcon", mdiMenu);

/** Opens the application menu where it is pressed. */
export function MenuButton() {
  const dispatch = useDispatch();
  const openMenu = (event: MouseEvent) => {
    // The field that has the focus keeps it: the menu's editing commands are meant for it.
    event.preventDefault();
    void loadFromBridge(WINDOWS_MODULE).popUpMenu(event.clientX, event.clientY);
    dispatch(analytics("hamburgerButtonPressed"));
  };
  return (
    <IconButton aria-label="Menu" onMouseDown={openMenu}>
      <MenuIcon />
    </IconButton>
  );
}
