import type { ReactNode } from "react";

/** How a list draws its entries. Every presenter of records is one; this one may also describe by an element. */
export interface Presenter<Entity> {
  label(entity: Entity): string;
  /** The class belongs on parts that make room for the item's buttons while it is hovered. */
  description(entity: Entity, options?: { className?: string }): ReactNode;
  /** The name of the icon. */
  icon(entity: Entity): string;
  /** Stands in the place of an empty label. */
  placeholder?(): string;
}
