/*
 * Builds the strings for a mail to support without opening anything. One function turns the fields
 * into a link; the other describes the installation, for a caller to append to the body.
 */
import { getEnvironment } from "#shared/environment/environment.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { userIdSelector, usernameSelector } from "#shared/state/user.ts";

export interface Mail {
  email: string;
  subject?: string;
  body?: string;
  cc?: string[];
}

/** A mailto link with these fields filled in. */
export function mailLink({ email, subject = "", body = "", cc = [] }: Mail): string {
  if (!email) throw new Error("Cannot mailto without correct email");
  // Without encoding, the "&" in "R&D" would end the subject early; it becomes "R%26D".
  const [encodedSubject, encodedBody] = [subject, body].map(encodeURIComponent);
  return `mailto:${email}?subject=${encodedSubject}&body=${encodedBody}&cc=${cc.join(";")}`;
}

/** What the support team needs to know of this installation. */
export function describeInstallation(state: RootState): string {
  const { osVersion, appVersion, installSource } = getEnvironment();
  const userId = userIdSelector(state);
  const username = usernameSelector(state);
  // The empty strings put a blank line after the body and a line break at the end. An id of 0 is
  // still listed, but an empty username is not.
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
