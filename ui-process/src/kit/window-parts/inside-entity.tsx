import { createContext, useContext } from "react";

const InsideEntityContext = createContext<unknown>(undefined);

/** Tells descendants which record's form or flow they are shown in. */
export const InsideEntityProvider = InsideEntityContext;

/** The record in whose form or flow this is shown, if it is in one. */
export const useMaybeInsideEntity = <Entity = unknown>() =>
  useContext(InsideEntityContext) as Entity | undefined;

/** The same, for components that are only ever shown inside one. */
export function useInsideEntity<Entity = unknown>(): Entity {
  const entity = useMaybeInsideEntity<Entity>();
  if (entity === undefined) throw new Error("InsideEntityProvider is missing upper in the tree");
  return entity;
}
