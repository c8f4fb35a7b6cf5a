/*
 * Turns two settings into a feature list; the key exchange entry is inverted, so with both
 * settings false the result is `["ExcludeUnstablePQCKex"]`.
 */
import type { ConnectionFeature } from "./connection.ts";

export function getFeatureSet({
  enableShellIntegration,
  pqcKexEnabled,
}: {
  enableShellIntegration: boolean;
  /** The user's setting for post-quantum key exchange. */
  pqcKexEnabled: boolean;
}): ConnectionFeature[] {
  const features: ConnectionFeature[] = [];
  if (enableShellIntegration) features.push("ShellIntegration");
  if (!pqcKexEnabled) features.push("ExcludeUnstablePQCKex");
  return features;
}
