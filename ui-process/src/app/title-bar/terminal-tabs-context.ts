import { createContext, useContext } from "react";
import type { ThemeColorsState } from "../../kit/colors/adaptive-colors.ts";

/** The state that the tab row shares with the components around it. */
interface TerminalTabsContext {
  /** What the window shows, which colours its frame. */
  themeColorsState: ThemeColorsState;
  /** The colours of a terminal that has just connected are fading in. */
  animatedConnected: boolean;
}

const Context = createContext<TerminalTabsContext | undefined>(undefined);

export const TerminalTabsProvider = Context;

export function useTerminalTabsContext(): TerminalTabsContext {
  const context = useContext(Context);
  if (!context) throw new Error("TerminalTabsProvider is missing upper in the tree");
  return context;
}
