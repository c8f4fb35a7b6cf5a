/*
 * Lists the login methods that the app can show, and narrows a server's offer down to them.
 */
import { mdiKeyboard, mdiKeyVariant, mdiLock } from "@mdi/js";
import { createPathIcon } from "../../kit/icons/create-icon.tsx";
import type { SwitchOption } from "../controls/segmented-switch.tsx";

const PasswordIcon = createPathIcon("PasswordIcon", mdiLock, 14);
const KeyIcon = createPathIcon("KeyIcon", mdiKeyVariant, 14);
const KeyboardIcon = createPathIcon("KeyboardIcon", mdiKeyboard, 14);

/** In the order in which the switch offers them. */
export const authMethods = {
  password: { text: "Password", icon: <PasswordIcon /> },
  publickey: { text: "Key", icon: <KeyIcon /> },
  "keyboard-interactive": { text: "Keyboard-interactive", icon: <KeyboardIcon /> },
} satisfies Record<string, SwitchOption>;

export type AuthMethod = keyof typeof authMethods;

/**
 * Filters the table's keys, not the server's list, so the table sets the order and unknown names
 * drop out: ["other", "publickey", "password"] gives ["password", "publickey"].
 */
export const offeredMethods = (methods: readonly string[]): AuthMethod[] =>
  (Object.keys(authMethods) as AuthMethod[]).filter((method) => methods.includes(method));
