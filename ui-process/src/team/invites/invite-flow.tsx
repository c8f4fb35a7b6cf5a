import { useState } from "react";
import type { Invite, RefusedInvite } from "#shared/actions/team.ts";
import { logErrorToCrashReporting } from "../../base/window/log-error-to-crash-reporting.ts";
import { OopsErrorScreen } from "../parts/oops-error-screen.tsx";
import { LoadingScreen, Screens } from "../parts/wizard.tsx";
import { InviteScreen, type InviteScreenProps } from "./invite-screen.tsx";
import { RefusedInvitesScreen } from "./refused-invites-screen.tsx";

interface InviteFlowProps extends Omit<InviteScreenProps, "onSendInvites"> {
  /** Sends the invitations. Gives those who were not invited, and the way on to what follows this flow. */
  send(invites: Invite[]): Promise<{ refused: RefusedInvite[]; goOn(): void }>;
}

/**
 * Asks for addresses, sends the invitations, and offers to send the same ones again after a failure. It names those
 * who were not invited before it goes on.
 */
export function InviteFlow({ send, ...screen }: InviteFlowProps) {
  const [content, setContent] = useState<"invite" | "loading" | "errorInvites" | "refusedInvites">("invite");
  const [outcome, setOutcome] = useState<Awaited<ReturnType<InviteFlowProps["send"]>>>();
  const [lastSent, setLastSent] = useState<Invite[]>([]);
  const [failure, setFailure] = useState<unknown>();

  async function submit(invites: Invite[]): Promise<void> {
    setLastSent(invites);
    setContent("loading");
    try {
      const sent = await send(invites);
      if (sent.refused.length === 0) return sent.goOn();
      setOutcome(sent);
      setContent("refusedInvites");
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
        refusedInvites: outcome && (
          <RefusedInvitesScreen refused={outcome.refused} onContinue={outcome.goOn} />
        ),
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
