/*
 * Ties the analytics client to a user and a team, sending ids as strings and skipping empty ones.
 */
import type { AnalyticsClient } from "./analytics-client.ts";

const TEAM = "Team";
type Id = number | string | null | undefined;

export function identifyUser(client: AnalyticsClient, userId: Id): void {
  if (userId) client.identify(String(userId));
}

export function setTeamGroup(client: AnalyticsClient, teamId: Id): void {
  if (teamId) client.setGroup(TEAM, String(teamId));
}

export function removeTeamGroup(client: AnalyticsClient): void {
  // The property may be absent or no list; only its first team is removed.
  const teams = client.getUserProperty(TEAM);
  if (Array.isArray(teams) && teams.length > 0) client.removeGroup(TEAM, String(teams[0]));
}
