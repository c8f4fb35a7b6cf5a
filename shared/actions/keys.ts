import { createAction } from "./create-action.ts";

/** The account's personal key cannot be confirmed: the user has to sign in again. */
export const reLogin = createAction("RE_LOGIN");

/** The key of the team's default vault is about to be made, which happens once in a team's life. */
export const creatingDefaultTeamVaultKey = createAction("CREATING_DEFAULT_TEAM_VAULT_KEY");
