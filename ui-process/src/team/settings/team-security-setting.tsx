import { useState } from "react";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { modifyTeam } from "#shared/actions/team.ts";
import { attemptAsync } from "#shared/result.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import {
  Button,
  CheckIcon,
  CircularProgress,
  defineStyles,
  Menu,
  MenuItem,
  Typography,
} from "../../kit/index.ts";
import { Chevron } from "../parts/chevron.tsx";

interface TeamSecuritySettingProps {
  label: string;
  note?: string;
  setting: "realtime_collaboration" | "two_factor_auth";
  value: boolean;
}

const useStyles = defineStyles()({
  row: { display: "flex", alignItems: "center", gap: 8 },
  // The button's text, not its edge, lines up with what stands above it.
  end: { display: "flex", alignItems: "center", gap: 10, margin: "0 -10px 0 auto" },
});

const textOf = (isOn: boolean) => (isOn ? "Enabled" : "Disabled");

/** Always shows what the service has stored, so a change that fails leaves the old value standing. */
export function TeamSecuritySetting({ label, note, setting, value }: TeamSecuritySettingProps) {
  const { classes } = useStyles();
  const runner = useWorkflows();
  const [isSaving, setSaving] = useState(false);
  async function save(isOn: boolean): Promise<void> {
    setSaving(true);
    await attemptAsync(() => dispatchRequest(runner, modifyTeam, { [setting]: isOn }));
    setSaving(false);
  }
  const toggler = (isOpen: boolean) => (
    <Button
      size="medium"
      variant="ghost"
      aria-label={`${label}: ${textOf(value)}`}
      rightIcon={<Chevron isOpen={isOpen} />}
    >
      {textOf(value)}
    </Button>
  );
  return (
    <div className={classes.row}>
      <Typography>{label}</Typography>
      {note && <Typography color="secondary">{note}</Typography>}
      <div className={classes.end}>
        {isSaving && <CircularProgress size={15} aria-label="Saving" />}
        <Menu toggler={toggler} position="right">
          {({ closeMenu }) =>
            [true, false].map((isOn) => (
              <MenuItem
                key={textOf(isOn)}
                role="menuitemradio"
                aria-checked={isOn === value}
                endAdornment={isOn === value && <CheckIcon />}
                onClick={() => {
                  closeMenu();
                  void save(isOn);
                }}
              >
                {textOf(isOn)}
              </MenuItem>
            ))
          }
        </Menu>
      </div>
    </div>
  );
}
