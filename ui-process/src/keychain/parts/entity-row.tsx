/*
 * Lays out a record of any kind in one row, with the texts and icon that its presenter gives for
 * it.
 */
import type { ReactNode } from "react";
import type { EntityPresenter } from "#shared/records/presenters.ts";
import { ItemLayout, VellmarEntityIcon } from "../../kit/index.ts";

interface EntityRowProps<Entity> {
  entity: Entity;
  presenter: EntityPresenter<Entity>;
  endAdornment?: ReactNode;
  className?: string;
}

/** A record's icon, label and description, as its card shows them. */
export function EntityRow<Entity>({ entity, presenter, ...layoutProps }: EntityRowProps<Entity>) {
  // The remaining props are the end adornment and the class name, which go to the layout
  // unchanged.
  return (
    <ItemLayout
      icon={<VellmarEntityIcon icon={presenter.icon(entity)} />}
      title={presenter.label(entity)}
      subtitle={presenter.description(entity)}
      {...layoutProps}
    />
  );
}
