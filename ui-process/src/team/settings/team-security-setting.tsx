/*
 * Shows one on/off setting of the team as a drop-down and sends a change to the service. The value
 * belongs to the parent and is not set here: a choice starts the request, and the value shown
 * changes when the parent passes a new one.
 */
import { useState } from "react";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { modifyTeam } from "#shared/actions/team.ts";
import { attemptAsync } from "#shared/result.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { CircularProgress, DropDown, defineStyles, Typography } from "../../kit/index.ts";

interface TeamSecuritySettingProps {
  label: string;
  note?: string;
  /**
   * Doubles as the field name in the request: choosing Enabled for `two_factor_auth` sends `{
   * two_factor_auth: true }` and leaves the other setting out.
   */
  setting: "realtime_collaboration" | "two_factor_auth";
  value: boolean;
}

const useStyles = defineStyles()({
  row: { display: "flex", alignItems: "center", gap: 8 },
  // The button's text, not its edge, lines up with what stands above it.
  end: { display: "flex", alignItems: "center", gap: 10, margin: "0 -8px 0 auto" },
});

const choices = [
  { name: "Enabled", value: true },
  { name: "Disabled", value: false },
];

/** Always shows what the service has stored, so a change that fails leaves the old value standing. */
export function TeamSecuritySetting({ label, note, setting, value }: TeamSecuritySettingProps) {
  const { classes } = useStyles();
  const runner = useWorkflows();
  const [isSaving, setSaving] = useState(false);
  async function save(isOn: boolean): Promise<void> {
    setSaving(true);
    // The outcome is not looked at. `attemptAsync` keeps a failure from throwing past the next
    // line, which would leave the spinner turning.
    await attemptAsync(() => dispatchRequest(runner, modifyTeam, { [setting]: isOn }));
    setSaving(false);
  }
  return (
    <div className={classes.row}>
      <Typography>{label}</Typography>
      {note && <Typography color="secondary">{note}</Typography>}
      <div className={classes.end}>
        {isSaving && <CircularProgress size={15} aria-label="Saving" />}
        <DropDown
          aria-label={`${label}: ${value ? "Enabled" : "Disabled"}`}
          choices={choices}
          value={value}
          onChange={save}
        />
      </div>
    </div>
  );
}
