import { type SyntheticEvent, useState } from "react";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { explainFailure } from "#shared/failure.ts";
import { tryFixSharingSetup } from "#shared/state/sync.ts";
import type { DialogProps } from "../base/dialogs/dialog.tsx";
import { useWorkflows } from "../base/window/common-providers.tsx";
import { VaultEmblem } from "../kit/icons/emblems.tsx";
import {
  Button,
  CircularProgress,
  defineStyles,
  EmptyScreenCard,
  EmptyScreenWrapper,
  useFadeIn,
} from "../kit/index.ts";
import { ENCRYPTION_PASSWORD_DISPLAY } from "../sign-in/encryption-password.ts";
import { PasswordField } from "../sign-in/parts/fields.tsx";
import { useReport, useReportOpened } from "../sign-in/use-report.ts";

const useStyles = defineStyles()({
  page: { position: "absolute", inset: 0, background: "var(--main-bg)" },
  card: { maxWidth: 500 },
  title: { fontSize: 24, fontWeight: 500, color: "var(--text-primary)" },
  form: { display: "flex", flexDirection: "column", gap: 10, width: 360, maxWidth: "100%" },
});

/** Asks for the password again on a device that cannot open the team's vaults. */
export function EnableSharingDialog(dialog: DialogProps) {
  const { classes } = useStyles();
  const runner = useWorkflows();
  const report = useReport();
  const [password, setPassword] = useState("");
  const [error, setError] = useState<{ message: string }>();
  const [isSubmitting, setSubmitting] = useState(false);
  useReportOpened("Enable Sharing Screen Shown");

  async function submit(event: SyntheticEvent): Promise<void> {
    event.preventDefault();
    setSubmitting(true);
    report("Enable Sharing Form Submitted");
    try {
      await dispatchRequest(runner, tryFixSharingSetup, password);
      report("Enable Sharing Form Succeeded");
      dialog.closeDialog();
    } catch (failure) {
      setError({ message: explainFailure(failure) });
      report("Enable Sharing Form Error Caught");
    }
    setSubmitting(false);
  }
  const postpone = () => {
    report("Enable Sharing Form Postponed");
    dialog.closeDialog();
  };

  return (
    <div role="dialog" aria-label="Enable team vaults" className={classes.page} style={useFadeIn(dialog)}>
      <EmptyScreenWrapper>
        <EmptyScreenCard
          icon={<VaultEmblem />}
          title={
            <>
              Enter your {ENCRYPTION_PASSWORD_DISPLAY}
              <br /> to activate team vaults
            </>
          }
          text="Manage your infrastructure with your team using team vaults."
          classNameRoot={classes.card}
          classNameTitle={classes.title}
        >
          <form className={classes.form} onSubmit={submit}>
            <PasswordField
              label="Encryption password"
              value={password}
              error={error}
              disabled={isSubmitting}
              onChange={(text) => {
                setPassword(text);
                setError(undefined);
              }}
            />
            <Button
              type="submit"
              color="accent"
              fullWidth
              disabled={!password || isSubmitting}
              leftIcon={isSubmitting && <CircularProgress size={14} aria-hidden />}
            >
              {isSubmitting ? "Enabling team vaults" : "Enable team vaults"}
            </Button>
            <Button variant="ghost" fullWidth disabled={isSubmitting} onClick={postpone}>
              Do it later
            </Button>
          </form>
        </EmptyScreenCard>
      </EmptyScreenWrapper>
    </div>
  );
}
