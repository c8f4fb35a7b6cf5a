import type { CollectedEnvironment } from "./environment/environment.ts";
import type { RootState } from "./state/root-reducer.ts";

export type WindowType = "primary" | "preferences";

/**
 * What the main process sends to a page or the background process before its own code runs. Every action after the
 * `state` snapshot follows on the same link.
 */
export interface BootData {
  windowId: number;
  state: RootState;
  /** The facts about this installation, as the main process collected them. */
  environment: CollectedEnvironment;
  /** The device's key-value settings; pages get no keys and no credentials. */
  deviceSettings: Record<string, string>;
  /** The settings window has its pages for developers. */
  hasDeveloperTools: boolean;
  /** Pages honour every stored feature toggle. */
  isWorkbench: boolean;
}

/** What the main process sends to a utility process at its start. */
export interface UtilityBootData extends Pick<BootData, "deviceSettings"> {
  /** The user id for crash reports; empty without a user. */
  userId: string;
}
