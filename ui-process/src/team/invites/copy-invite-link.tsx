/*
 * A button that copies the invitation link and shows the outcome on itself. Its status goes from
 * default to loading, then to success or error, and back to default after 1.5 seconds. The status
 * picks the text and icon, and a press counts only in the default state.
 */
import { useState } from "react";
import { UNEXPLAINED } from "#shared/failure.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { Button, CheckIcon, CircularProgress, WarningCircleIcon } from "../../kit/index.ts";
import { InvitationLinkIcon } from "../team-icons.ts";
import { copyInvitationLink } from "./copy-invitation-link.ts";

const OUTCOME_SHOWN_MS = 1500;

const looks = {
  default: { text: "Copy invitation link", icon: <InvitationLinkIcon /> },
  loading: { text: "Copying", icon: <CircularProgress size={13} aria-hidden /> },
  success: { text: "Link copied", icon: <CheckIcon /> },
  error: { text: UNEXPLAINED, icon: <WarningCircleIcon width={14} height={14} /> },
};

export function CopyInviteLink() {
  const runner = useWorkflows();
  const [status, setStatus] = useState<keyof typeof looks>("default");
  async function copy(): Promise<void> {
    setStatus("loading");
    await copyInvitationLink(runner).then(
      () => setStatus("success"),
      () => setStatus("error"),
    );
    // setTimeout hands "default" on to setStatus. Since the rejection is handled above, this also
    // runs after a failure and makes the button usable again.
    setTimeout(setStatus, OUTCOME_SHOWN_MS, "default");
  }
  return (
    <Button disabled={status !== "default"} rightIcon={looks[status].icon} onClick={copy}>
      {looks[status].text}
    </Button>
  );
}
