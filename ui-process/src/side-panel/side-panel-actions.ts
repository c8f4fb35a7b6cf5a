import { createLocalAction } from "#shared/actions/create-action.ts";

/** Opens the form for a new identity over the side panel of the tab that holds this terminal. */
export const openTerminalNewIdentityForm = createLocalAction<{ terminalId: string }>(
  "OPEN_TERMINAL_NEW_IDENTITY_FORM",
);
