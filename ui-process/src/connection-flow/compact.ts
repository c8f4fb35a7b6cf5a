import { createContext, useContext } from "react";

const Context = createContext(false);

export const CompactFlowProvider = Context;

/** Whether the connection flow around this has little room. */
export const useIsCompactFlow = (): boolean => useContext(Context);
