import type { ComponentPropsWithRef } from "react";
import { defineStyles, SearchIcon, sidePanelTokens } from "../kit/index.ts";
import { EmptyListScreen } from "../lists/index.ts";

const useStyles = defineStyles()({
  bar: {
    display: "flex",
    flexShrink: 0,
    alignItems: "center",
    gap: 5,
    padding: "0 10px 10px",
    borderBottom: `1px solid ${sidePanelTokens.dividerColor.value}`,
  },
});

/** The controls above a screen's list, with a divider below them. */
export function PanelBar(props: ComponentPropsWithRef<"div">) {
  return <div {...props} className={useStyles().classes.bar} />;
}

export function NoResults() {
  return (
    <EmptyListScreen
      isCompactView
      icon={SearchIcon}
      title="No results found"
      text="Adjust your search and try again."
    />
  );
}
