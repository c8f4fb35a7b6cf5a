/*
 * Composes mails as `mailto:` links and hands them to `openExternal`. `useSupportMail` fetches the
 * support address and passes through `useMailWithDetails`, which appends the description of the
 * installation before `mailto` builds the link.
 */
import { useStore } from "react-redux";
import { WINDOWS_MODULE } from "#shared/channels.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { userIdSelector, usernameSelector } from "#shared/state/user.ts";
import { loadFromBridge } from "../../../page-bridge/load-from-bridge.ts";
import { openExternal } from "./external-links.ts";

export interface Mail {
  email: string;
  subject?: string;
  body?: string;
  cc?: string[];
}

/** Opens a mail in the user's own mail program. */
export function mailto({ email, subject = "", body = "", cc = [] }: Mail): void {
  if (!email) throw new Error("Cannot mailto without correct email");
  // Without the encoding, an `&`, a `#` or a line break in a text would end or garble its part of
  // the link.
  const [encodedSubject, encodedBody] = [subject, body].map(encodeURIComponent);
  openExternal({
    title: `Email to ${email}`,
    url: `mailto:${email}?subject=${encodedSubject}&body=${encodedBody}&cc=${cc.join(";")}`,
  });
}

/** Opens mails that end with what the support team needs to know of this installation. */
export function useMailWithDetails(): (mail: Mail) => void {
  const store = useStore<RootState>();
  // Reads the store when the mail is opened, so the details are current and state changes cause no
  // render.
  return ({ body = "", ...mail }) => mailto({ ...mail, body: body + describeInstallation(store.getState()) });
}

export function useSupportMail(): () => Promise<void> {
  const openMail = useMailWithDetails();
  return async () => {
    const email = await loadFromBridge(WINDOWS_MODULE).getSupportAddress();
    openMail({ email, subject: "Need help with Vellmar" });
  };
}

export function describeInstallation(state: RootState): string {
  const { osVersion, appVersion, installSource } = getEnvironment();
  const userId = userIdSelector(state);
  const username = usernameSelector(state);
  // The two empty strings leave one blank line between the body and the rule. A user id of 0 would
  // still be listed, while an empty username is left out.
  const lines = [
    "",
    "",
    "----------",
    "App Information:",
    "Platform: Desktop",
    `OS Version: ${osVersion}`,
    `App Version: ${appVersion}`,
    `App Source: ${installSource}`,
    ...(userId === undefined ? [] : [`AccountID: ${userId}`]),
    ...(username ? [`Email: ${username}`] : []),
    "",
  ];
  return lines.join("\n");
}
