import { createContext, useContext } from "react";

const Context = createContext(false);

export const CompactFlowProvider = Context;

/** Whether the surrounding connection flow is narrow. */
export const useIsCompactFlow = (): boolean => useContext(Context);

/** Where the pages move closer together, so that their buttons stay in the window. */
export const inLowWindow = "@media (max-height: 520px)";
