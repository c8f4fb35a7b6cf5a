/*
 * Lets the user pick a 2FA provider and passes the choice to the flow's state machine. The
 * component keeps no state of its own: a click sends CHANGE_PROVIDER, and the new choice comes
 * back through `context.provider`, which marks the entry and enables Continue. From there TOTP
 * leads to the password screen and Authy to its info screen. A forced setup changes the texts and
 * adds a button for logging out.
 */
import { mdiCellphoneMessage, mdiQrcodeScan } from "@mdi/js";
import { useSelector } from "react-redux";
import { userAccountSelector } from "#shared/state/user.ts";
import { Button } from "../../kit/buttons/button.tsx";
import { IconButton } from "../../kit/buttons/icon-button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { createPathIcon } from "../../kit/icons/create-icon.tsx";
import { ShieldEmblem } from "../../kit/icons/emblems.tsx";
import { HelpIcon } from "../../kit/icons/interface-icons.tsx";
import { Tooltip } from "../../kit/popups/tooltip.tsx";
import { Checkbox } from "../../kit/selectors/checkbox.tsx";
import { chosenFrame } from "../../kit/shared-rules.ts";
import { Typography } from "../../kit/text/typography.tsx";
import { Step, SubmitButton } from "../../sign-in/parts/step.tsx";
import { useReport } from "../../sign-in/use-report.ts";
import type { ScreenProps } from "./two-factor-screens.tsx";

/**
 * Each name serves as React key, as part of the input's id, as visible label and as the value sent
 * to the machine, so renaming one changes more than the text. The icons are created once here,
 * which keeps their component types the same between renders.
 */
const providers = [
  {
    name: "TOTP",
    icon: createPathIcon("ScanIcon", mdiQrcodeScan, 18),
    description: "Codes from any authenticator app that reads a QR code.",
  },
  {
    name: "Authy",
    icon: createPathIcon("AuthyIcon", mdiCellphoneMessage, 18),
    description: "Codes that Authy delivers to your phone number.",
  },
] as const;

const useStyles = defineStyles()({
  entry: {
    display: "flex",
    alignItems: "center",
    gap: 12,
    height: 52,
    padding: "0 8px 0 16px",
    borderRadius: "var(--corner-radius-medium)",
    background: "var(--surface-additional-light)",
  },
  chosen: chosenFrame,
  unavailable: { color: "var(--text-secondary)" },
  name: { flex: 1, fontSize: 14, fontWeight: 500 },
  buttons: { display: "flex", justifyContent: "space-between", marginTop: 10 },
});

export function ChooseProvider({ context: { provider }, send, isForced }: ScreenProps) {
  const { classes, cx } = useStyles();
  const report = useReport();
  // `Object(undefined)` and `Object(null)` give an empty object, so an account without any feature
  // list reads as having no Authy instead of throwing.
  const hasAuthy = Boolean(Object(useSelector(userAccountSelector).authorized_features).authy);
  // Without a provider both the report and the event would take the Authy branch. The submit
  // button stays disabled until there is a choice, which keeps that case out.
  const goOn = () => {
    report("MFAProviderChosen", { mfaproviderType: provider ?? "Authy" });
    send({ type: provider === "TOTP" ? "GO_TO_PASSWORD_SCREEN" : "GO_TO_AUTHY_INFO" });
  };
  // Offered in a forced setup alone, where the dialog hides its close button and cannot be
  // dismissed. The report goes out before the event that starts the logout.
  const logOut = () => {
    report("forced2FALogoutStarted");
    send({ type: "LOG_OUT" });
  };
  return (
    <Step
      picture={ShieldEmblem}
      title={isForced ? "Two-factor authentication is required" : "Set up two-factor authentication"}
      description={
        isForced
          ? "Your team owner requested you to enable 2FA. Please, set it up to continue."
          : "Require an authentication code when you log in with an email and password for extra security."
      }
      onSubmit={goOn}
    >
      <Typography bolder>Choose a 2FA provider</Typography>
      {providers.map(({ name, icon: ProviderIcon, description }) => {
        // TOTP never depends on the account. Without the Authy feature, the Authy entry stays in
        // the list but is greyed out, disabled and explained.
        const isUnavailable = name === "Authy" && !hasAuthy;
        // The label is tied to the input by id, so a click on the row selects it, while the help
        // button inside handles its own clicks. The checkbox takes the radio role because one
        // entry at most is checked. Clicking the chosen entry sends the same name again, so a
        // choice can be changed but not cleared.
        return (
          <label
            key={name}
            htmlFor={`provider-${name}`}
            className={cx(
              classes.entry,
              name === provider && classes.chosen,
              isUnavailable && classes.unavailable,
            )}
          >
            <ProviderIcon />
            <div className={classes.name}>
              {name}
              {isUnavailable && (
                <Typography variant="body2" color="secondary">
                  This service doesn't offer Authy.
                </Typography>
              )}
            </div>
            <Tooltip title={description}>
              <IconButton size="small" variant="ghost" color="regularLight" aria-label={description}>
                <HelpIcon />
              </IconButton>
            </Tooltip>
            <Checkbox
              radioIcon
              id={`provider-${name}`}
              disabled={isUnavailable}
              checked={name === provider}
              slotProps={{ input: { role: "radio", "aria-label": name } }}
              onChange={() => send({ type: "CHANGE_PROVIDER", data: name })}
            />
          </label>
        );
      })}
      <div className={classes.buttons}>
        {isForced && (
          <Button variant="ghost" onClick={logOut}>
            Log out
          </Button>
        )}
        <SubmitButton fullWidth={!isForced} disabled={!provider}>
          Continue
        </SubmitButton>
      </div>
    </Step>
  );
}
