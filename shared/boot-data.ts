import type { CollectedEnvironment } from "./environment/environment.ts";
import type { RootState } from "./state/root-reducer.ts";

export type WindowType = "primary" | "preferences";

/**
 * What main hands a page or the background process before the first line of its own runs. Every action that
 * main takes after the moment of `state` follows on the same link.
 */
export interface BootData {
  windowId: number;
  state: RootState;
  /** The facts about this installation, as main has collected them. */
  environment: CollectedEnvironment;
  /** The device's key-value settings; pages get no keys and no credentials. */
  deviceSettings: Record<string, string>;
}

/** What main hands a utility process at its start. */
export interface UtilityBootData extends Pick<BootData, "deviceSettings"> {
  /** Whom its crash reports are about; empty without a user. */
  userId: string;
}
