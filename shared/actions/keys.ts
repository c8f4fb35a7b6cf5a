import { createAction } from "./create-action.ts";

/** The account's personal key cannot be confirmed: the user has to sign in again. */
export const reLogin = createAction("RE_LOGIN");

/** The key of the team's default vault is about to be created, which happens once per team. */
export const creatingDefaultTeamVaultKey = createAction("CREATING_DEFAULT_TEAM_VAULT_KEY");
