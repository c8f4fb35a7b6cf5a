import type { Workflow } from "#shared/actions/requests.ts";
import type { ApiFacade } from "../account/api-facade.ts";
import { watchEnterprise } from "./enterprise.ts";
import { watchVaultList } from "./load-vaults.ts";
import { watchOnboarding } from "./onboarding.ts";
import { watchPresence } from "./presence.ts";
import { serveTeamLists } from "./team-lists.ts";
import { serveTeamRequests } from "./team-requests.ts";
import { serveVaultRequests } from "./vault-requests.ts";

/** Answers what windows ask of the team, its vaults and the enterprise, and keeps the state in step with them. */
export function* watchTeam(facade: ApiFacade): Workflow {
  yield* serveTeamRequests(facade);
  yield* serveTeamLists(facade);
  yield* serveVaultRequests(facade);
  yield* watchVaultList(facade);
  yield* watchPresence(facade);
  yield* watchOnboarding();
  yield* watchEnterprise(facade);
}
