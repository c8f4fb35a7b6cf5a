import type { AnalyticsProperties } from "#shared/actions/analytics.ts";

/** A product-analytics service. Without one, events end in this process. */
export interface AnalyticsClient {
  track(name: string, properties: AnalyticsProperties): void;
  identify(userId: string): void;
  setGroup(kind: string, id: string): void;
  removeGroup(kind: string, id: string): void;
  /** What the service knows of the user, such as the groups of a kind. */
  getUserProperty(name: string): unknown;
}
