import type { SettingSource } from "../records/merged-entity.ts";

export type YesOrNo = "yes" | "no";

export function toYesOrNo(value: unknown): YesOrNo {
  return value ? "yes" : "no";
}

/** `fallback` stands in for a missing value, not for a false one. */
export function convertBooleanToYesOrNo(value: boolean | null | undefined, fallback = false): YesOrNo {
  return toYesOrNo(value ?? fallback);
}

/** For a setting that the record sets itself, inherits from a group, or lacks. */
export function convertSourcedFlagToYesOrNo(value: unknown, source: SettingSource): YesOrNo | "inherited" {
  if (source === "parent") return "inherited";
  return toYesOrNo(source === "me" && value);
}

export function convertSourcedFlagToEnabledState(
  value: unknown,
  source: SettingSource,
): "enabled" | "disabled" | "inherited" {
  const flag = convertSourcedFlagToYesOrNo(value, source);
  if (flag === "inherited") return flag;
  return flag === "yes" ? "enabled" : "disabled";
}

/** For the default branch of a switch over a closed set. */
export function assertExhaustiveSwitch(_value: never): never {
  throw new Error("Switch is not exhaustive");
}
