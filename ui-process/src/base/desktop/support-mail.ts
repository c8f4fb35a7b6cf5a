import { useStore } from "react-redux";
import { loadFromBridge } from "#page-bridge/load-from-bridge.ts";
import { WINDOWS_MODULE } from "#shared/channels.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { describeInstallation, type Mail, mailLink } from "./mail-text.ts";
import { openExternal } from "./open-external.ts";

/** Opens a mail in the user's own mail program. */
const mailto = (mail: Mail): void => openExternal({ title: `Email to ${mail.email}`, url: mailLink(mail) });

/** Opens mails that end with a description of this installation. */
function useMailWithDetails(): (mail: Mail) => void {
  const store = useStore<RootState>();
  return ({ body = "", ...mail }) => mailto({ ...mail, body: body + describeInstallation(store.getState()) });
}

export function useSupportMail(): () => Promise<void> {
  const openMail = useMailWithDetails();
  return async () => {
    const email = await loadFromBridge(WINDOWS_MODULE).getSupportAddress();
    openMail({ email, subject: "Need help with Vellmar" });
  };
}
