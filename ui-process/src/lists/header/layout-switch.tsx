/*
 * Lets the user choose between grid and list for one tab. The choice lives in the Redux store: the
 * selector reads it and a pick dispatches it back under the same tab, so switches of one tab
 * agree.
 */
import { useDispatch, useSelector } from "react-redux";
import { type ListTab, layoutSelector, setLayout } from "#shared/state/layout.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { IconButton } from "../../kit/buttons/icon-button.tsx";
import { ListViewIcon } from "../../kit/icons/interface-icons.tsx";
import { ChoiceMenu } from "../../kit/menus/choice-menu.tsx";
import { GridViewIcon } from "./header-icons.tsx";

/**
 * The values are what the store holds; the button finds its icon by them, and stays without one if
 * none matches.
 */
const layouts = [
  { name: "Grid", value: "grid", icon: <GridViewIcon /> },
  { name: "List", value: "list", icon: <ListViewIcon /> },
] as const;

export function LayoutSwitch({ tab = "hosts", dark }: { tab?: ListTab; dark?: boolean }) {
  const dispatch = useDispatch();
  const current = useSelector((state: RootState) => layoutSelector(state, tab));
  return (
    <ChoiceMenu
      choices={layouts}
      value={current}
      onChange={(layout) => dispatch(setLayout({ tab, layout }))}
      position="right"
      dark={dark}
      style={{ marginTop: 5 }}
      toggler={
        <IconButton size="medium" aria-label="Change layout">
          {layouts.find(({ value }) => value === current)?.icon}
        </IconButton>
      }
    />
  );
}
