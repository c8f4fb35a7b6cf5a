import { type ComponentProps, createContext, useContext } from "react";

const FloatingLayerIdContext = createContext<string | undefined>(undefined);

/** The element around a terminal. Popups over the terminal are placed in it, so they disappear with it. */
export function TerminalFloatingLayer(props: ComponentProps<"div"> & { id: string }) {
  return (
    <FloatingLayerIdContext value={props.id}>
      <div {...props} />
    </FloatingLayerIdContext>
  );
}

export function useTerminalFloatingLayerId(): string {
  const id = useContext(FloatingLayerIdContext);
  if (id === undefined) {
    throw new Error("Invariant failed: TerminalFloatingLayer is missing higher up in the component tree");
  }
  return id;
}
