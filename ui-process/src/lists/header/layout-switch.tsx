import { useDispatch, useSelector } from "react-redux";
import { type ListTab, layoutSelector, setLayout } from "#shared/state/layout.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { ListViewIcon } from "../../kit/icons/interface-icons.tsx";
import { ChoiceMenu } from "./choice-menu.tsx";
import { GridViewIcon } from "./header-icons.tsx";

const layouts = {
  grid: { layout: "grid", title: "Grid", icon: GridViewIcon },
  list: { layout: "list", title: "List", icon: ListViewIcon },
} as const;

export function LayoutSwitch({ tab = "hosts", dark }: { tab?: ListTab; dark?: boolean }) {
  const dispatch = useDispatch();
  const current = useSelector((state: RootState) => layoutSelector(state, tab));
  return (
    <ChoiceMenu
      label="Change layout"
      choices={Object.values(layouts)}
      current={layouts[current]}
      onChoose={({ layout }) => dispatch(setLayout({ tab, layout }))}
      dark={dark}
    />
  );
}
