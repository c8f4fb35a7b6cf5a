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
  environment: Record<string, unknown>;
  /** The device's key-value settings; pages get no keys and no credentials. */
  deviceSettings: Record<string, string>;
}
