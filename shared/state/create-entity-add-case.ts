import type { ActionReducerMapBuilder } from "@reduxjs/toolkit";
import { logger } from "../logger/logger.ts";

interface ActionMaker<Payload> {
  type: string;
  match(action: unknown): action is { type: string; payload: Payload };
}

/** Either the record's id itself, or an object that has it in the field `key`. */
type NamedBy<Key extends string> = string | { [Name in Key]: string };

/**
 * Registers reducer cases that change one record of a slice. The payload identifies the record, directly or in a
 * field. An action for a missing record is the dispatcher's mistake and changes nothing.
 */
export function createEntityAddCase<State, Entity, Key extends string>(
  builder: ActionReducerMapBuilder<State>,
  lookUp: (state: State, id: string) => Entity | undefined,
  kind: string,
  key: Key,
) {
  return function addCase<Payload extends NamedBy<Key>>(
    maker: ActionMaker<Payload>,
    change: (entity: Entity, payload: Payload, state: State) => void,
    { skipWarning = false } = {},
  ): void {
    builder.addCase(maker.type, (state, action) => {
      const { payload } = action as unknown as { payload: Payload };
      const id = typeof payload === "string" ? payload : (payload as Record<Key, string>)[key];
      const entity = lookUp(state as State, id);
      if (entity) change(entity, payload, state as State);
      else if (!skipWarning) logger.info(`Action ${maker.type}: ${kind} was not found`);
    });
  };
}
