import type { MouseEvent, ReactNode } from "react";
import type { SpinnerStatus } from "../../kit/icons/rectangle-spinner.tsx";
import type { MenuAnchor } from "../../kit/menus/menu-anchor.ts";
import type { Presenter } from "./presenter.ts";

/** What a list may say of single entries. */
export interface ItemOptions {
  displaySpinner?: boolean;
  spinnerStatus?: SpinnerStatus;
  /** The mark of a failed cloud import. */
  displayError?: boolean;
  errorMessage?: string;
  /** A mark after the label, such as the one of a MultiKey that cannot be used. */
  labelErrorIcon?: ReactNode;
  /** Takes the place of the edit button. */
  endAdornment?: ReactNode;
  /** Else a card shows it only while it is hovered. */
  alwaysShowEndAdornment?: boolean;
  withoutContextMenu?: boolean;
}

/** What cards and rows have in common. */
export interface ItemProps<Entity> extends ItemOptions {
  item: Entity;
  presenter: Presenter<Entity>;
  selected?: boolean;
  /** Looks hovered without the pointer, as while something is dragged onto it. */
  programmaticHover?: boolean;
  id?: string;
  className?: string;
  onEdit?(item: Entity): void;
  onDoubleClick?(item: Entity, event: MouseEvent): void;
}

export const anchorAtPointer = ({
  clientX,
  clientY,
}: Pick<MouseEvent, "clientX" | "clientY">): MenuAnchor => ({
  anchorReference: "anchorPosition",
  anchorPosition: { top: clientY, left: clientX },
  transformOrigin: { horizontal: "left", vertical: "top" },
});

/** Two quick clicks on an item's button are meant for that button, and don't open the entry. */
export const isOnButton = ({ target }: MouseEvent): boolean => (target as Element).closest("button") !== null;
