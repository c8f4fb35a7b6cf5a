import type { AnalyticsProperties } from "#shared/actions/analytics.ts";

/** A product analytics service. Without one, events are discarded. */
export interface AnalyticsClient {
  track(name: string, properties: AnalyticsProperties): void;
  identify(userId: string): void;
  setGroup(kind: string, id: string): void;
  removeGroup(kind: string, id: string): void;
  /** A property that the service has stored for the user, such as their groups of one kind. */
  getUserProperty(name: string): unknown;
}
