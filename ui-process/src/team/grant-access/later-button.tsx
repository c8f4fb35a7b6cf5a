import { Button } from "../../kit/index.ts";
import { useReport } from "../../sign-in/use-report.ts";
import { RemindIcon } from "../team-icons.ts";
import type { GrantAccessProps } from "./grant-access-flow.ts";

/** Sets the waiting members aside; the bell still names them. */
export function LaterButton({ state, send }: GrantAccessProps) {
  const report = useReport();
  const { isEnterprise, currentMember } = state.context;
  const snooze = () => {
    const isList = state.matches("introScreen");
    report("notificationSnoozed", {
      bellNotificationAction: "Confirm Access",
      teamMemberID: isList ? undefined : currentMember.email,
      snoozedFromScreen: isList ? "Group Grant Vault Permissions" : "Grant Vault Permissions",
    });
    send({ type: "CLOSE_DIALOG" });
  };
  return (
    <Button
      variant="ghost"
      leftIcon={!isEnterprise && <RemindIcon />}
      disabled={!state.can({ type: "CLOSE_DIALOG" })}
      onClick={snooze}
    >
      Do it later
    </Button>
  );
}
