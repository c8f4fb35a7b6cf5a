/*
 * Lets a screen place a cell of its own beside the records of a list, with its own presenter and
 * handlers. The constructor fills in what the options leave out, so that callers need no checks: a
 * missing handler does nothing, and a missing entity or adornment becomes null.
 */
import type { ReactNode } from "react";
import { buildEntityLocalPath } from "#shared/records/local-path.ts";
import type { EntityPresenter } from "#shared/records/presenters.ts";

interface FakeEntityOptions<Entity> {
  position: "start" | "end";
  presenter: EntityPresenter<Entity>;
  entity?: Entity | null;
  endAdornment?: ReactNode;
  onEnter?: () => void;
  onDoubleClick?: () => void;
  onSelect?: (extra?: unknown) => void;
  isSelected: boolean;
}

const doNothing = () => {};

/** A cell that a screen puts before or after the records of a list. It handles user input itself. */
export class FakeEntityLayoutElement<Entity = unknown> {
  readonly entityName = "fakeEntityLayoutElement";
  /**
   * Made anew for each instance, and `entityLocalPath` is built from it, so an element that is
   * created again counts as a different one.
   */
  readonly local_id: string = crypto.randomUUID();
  readonly position: "start" | "end";
  readonly presenter: EntityPresenter<Entity>;
  readonly entity: Entity | null;
  readonly endAdornment: ReactNode;
  readonly onEnter: () => void;
  readonly onDoubleClick: () => void;
  readonly onSelect: (extra?: unknown) => void;
  /**
   * Fixed at construction, so a change of selection takes a new element.
   */
  readonly isSelected: boolean;

  constructor(options: FakeEntityOptions<Entity>) {
    this.position = options.position;
    this.presenter = options.presenter;
    this.entity = options.entity ?? null;
    this.endAdornment = options.endAdornment ?? null;
    this.onEnter = options.onEnter ?? doNothing;
    this.onDoubleClick = options.onDoubleClick ?? doNothing;
    this.onSelect = options.onSelect ?? doNothing;
    this.isSelected = options.isSelected;
  }

  get entityLocalPath(): string {
    return buildEntityLocalPath(this.entityName, this.local_id);
  }
}
