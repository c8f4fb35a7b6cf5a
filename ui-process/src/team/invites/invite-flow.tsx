import { useState } from "react";
import type { Invite } from "#shared/actions/team.ts";
import { logErrorToCrashReporting } from "../../base/window/log-error-to-crash-reporting.ts";
import { OopsErrorScreen } from "../parts/oops-error-screen.tsx";
import { LoadingScreen, Screens } from "../parts/wizard.tsx";
import { InviteScreen, type InviteScreenProps } from "./invite-screen.tsx";

interface InviteFlowProps extends Omit<InviteScreenProps, "onSendInvites"> {
  /** Sends the invitations and then moves on to what follows this flow. */
  send(invites: Invite[]): Promise<void>;
}

/** Asks for addresses, sends the invitations, and offers to send the same ones again after a failure. */
export function InviteFlow({ send, ...screen }: InviteFlowProps) {
  const [content, setContent] = useState<"invite" | "loading" | "errorInvites">("invite");
  const [lastSent, setLastSent] = useState<Invite[]>([]);
  const [failure, setFailure] = useState<unknown>();

  async function submit(invites: Invite[]): Promise<void> {
    setLastSent(invites);
    setContent("loading");
    try {
      await send(invites);
    } catch (error) {
      setFailure(error);
      setContent("errorInvites");
      logErrorToCrashReporting(error, "Invite team members failed");
    }
  }

  return (
    <Screens
      current={content}
      screens={{
        invite: <InviteScreen {...screen} onSendInvites={submit} />,
        loading: <LoadingScreen />,
        errorInvites: (
          <OopsErrorScreen
            error={failure}
            onBack={() => setContent("invite")}
            onRetry={() => submit(lastSent)}
          />
        ),
      }}
    />
  );
}
