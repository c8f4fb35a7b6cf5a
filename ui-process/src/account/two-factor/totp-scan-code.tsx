/*
 * Shows the TOTP key as a QR code and as text to type, then leads on to entering a code. The key
 * lives in the machine's context: the screen registers for one if none is there, hands it over
 * with KEEP_TOTP_KEY and renders what comes back through its props. Until it arrives there is a
 * spinner and the controls are disabled; a failed request shows a card for trying again.
 */
import { QRCodeSVG } from "qrcode.react";
import { useEffect, useState } from "react";
import { otpRegisterProviderTotp } from "#shared/actions/account.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { attemptAsync } from "#shared/result.ts";
import { windowClipboard } from "../../base/desktop/clipboard.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { Button } from "../../kit/buttons/button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { InputField } from "../../kit/forms/input-field.tsx";
import { OfflineEmblem } from "../../kit/icons/emblems.tsx";
import { CircularProgress } from "../../kit/layout/circular-progress.tsx";
import { Note, Step, SubmitButton } from "../../sign-in/parts/step.tsx";
import { useReport, useReportOpened } from "../../sign-in/use-report.ts";
import { useCopyStatus } from "../use-copy-status.ts";
import type { ScreenProps } from "./two-factor-screens.tsx";

const useStyles = defineStyles()({
  step: { width: 400 },
  // Many scanners only read dark on light, so the tile is white in both themes.
  tile: {
    display: "flex",
    alignItems: "center",
    alignSelf: "center",
    justifyContent: "center",
    width: 176,
    height: 176,
    marginBottom: 10,
    border: "1px solid var(--border-basic)",
    borderRadius: "var(--corner-radius-large)",
    background: "var(--white)",
  },
  secret: { "& input": { fontFamily: "monospace", fontSize: 13 } },
});

export function TotpScanCode({ context: { totpKey: key }, send }: ScreenProps) {
  const { classes } = useStyles();
  const runner = useWorkflows();
  const report = useReport();
  useReportOpened("copyCodeScreenOpened");
  const [hasFailed, setFailed] = useState(false);
  // `attemptAsync` turns a thrown failure into an outcome, so callers need no catch. Resetting the
  // flag first brings the spinner back during a retry.
  const register = async () => {
    setFailed(false);
    const outcome = await attemptAsync(() => dispatchRequest(runner, otpRegisterProviderTotp, undefined));
    if (outcome.ok) send({ type: "KEEP_TOTP_KEY", data: outcome.value });
    else setFailed(true);
  };
  // Runs on mount only. Coming back to this screen with a key in the context registers nothing, so
  // the code the user has already scanned is still the one shown.
  useEffect(() => {
    if (!key) void register();
  }, []);

  const [copyStatus, copy] = useCopyStatus({
    loadingMs: 500,
    successMs: 1100,
    // The clipboard is written here and not in the click handler. The key can be taken for granted
    // because the copy button is disabled without one. It copies the secret as received, while the
    // field shows it in upper case.
    onLoaded() {
      void windowClipboard.writeText(key!.secret);
      report("twoFactorSecretCopied");
    },
  });

  // This early return has to stay below all the hooks, since React needs the same hooks in the
  // same order on every render.
  if (hasFailed) {
    return (
      <Step
        picture={OfflineEmblem}
        title="Oops!"
        description="Failed to load the QR code. Please check your internet connection and try again."
        onSubmit={register}
      >
        <SubmitButton autoFocus>Try again</SubmitButton>
      </Step>
    );
  }
  const copyButton = (
    <Button
      size="small"
      variant="ghost"
      color="accent"
      disabled={!key}
      progress={copyStatus === "loading"}
      onClick={copy}
    >
      {copyStatus === "success" ? "Copied" : "Copy"}
    </Button>
  );
  // The transparent background lets the tile's white show through. A code of 144 px centred in a
  // 176 px tile leaves about 16 px of white on each side, the quiet margin scanners look for.
  // Focusing the text field selects the whole secret, so it can also be copied by hand.
  return (
    <Step
      title="Scan the QR code"
      className={classes.step}
      onSubmit={() => send({ type: "GO_TO_OTP_TOKEN_SCREEN" })}
    >
      <div className={classes.tile}>
        {key ? (
          <QRCodeSVG value={key.otpauth_url} size={144} level="L" bgColor="transparent" title="QR code" />
        ) : (
          <CircularProgress size={24} />
        )}
      </div>
      <Note>Or type this code:</Note>
      <InputField
        className={classes.secret}
        value={key?.secret.toUpperCase() ?? ""}
        disabled={!key}
        slotProps={{ htmlInput: { readOnly: true, "aria-label": "Secret code" } }}
        InputProps={{ endAdornment: copyButton }}
        onFocus={({ target }) => target.select()}
      />
      <SubmitButton autoFocus disabled={!key}>
        Continue
      </SubmitButton>
    </Step>
  );
}
