import { useEffect, useEffectEvent, useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import {
  maxScrollbackSize,
  scrollbackSizeSelector,
  setScrollbackSize,
} from "#shared/state/terminal-settings.ts";
import { SettingsSection, SettingsText, SettingsTitle } from "../../base/settings/settings-layout.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { InputField } from "../../kit/forms/input-field.tsx";

const LONGEST_KEEPALIVE_SECONDS = 86_400;

const numeric = { htmlInput: { inputMode: "numeric" } } as const;

const useStyles = defineStyles()({ field: { width: 200, marginTop: 4 }, unit: { marginRight: 6 } });

export function KeepaliveSection() {
  const { classes } = useStyles();
  const [seconds, setSeconds] = useState(() => Number(LocalStorage.getKeepAliveInterval()) || 0);
  const type = (text: string) => {
    const typed = Math.min(Number(text.replace(/\D/g, "")), LONGEST_KEEPALIVE_SECONDS);
    setSeconds(typed);
    if (typed === 0) LocalStorage.removeKeepAliveInterval();
    else LocalStorage.setKeepAliveInterval(String(typed));
  };
  const unit = seconds > 0 && <span className={classes.unit}>{seconds > 1 ? "seconds" : "second"}</span>;
  return (
    <SettingsSection>
      <SettingsTitle>Keepalive Interval</SettingsTitle>
      <SettingsText>
        How often (in seconds) to send SSH-level keepalive packets to the server. Set to 0 to disable.
      </SettingsText>
      <InputField
        label="Interval"
        className={classes.field}
        value={String(seconds)}
        slotProps={numeric}
        InputProps={{ endAdornment: unit }}
        onChange={({ target }) => type(target.value)}
      />
    </SettingsSection>
  );
}

export function ScrollbackSection() {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const stored = useSelector(scrollbackSizeSelector);
  const [rows, setRows] = useState(stored === maxScrollbackSize ? 0 : stored);
  const type = (text: string) => {
    const typed = Math.abs(Number.parseInt(text, 10));
    setRows(typed <= maxScrollbackSize ? typed : 0);
  };
  // Not while typing: a passing small number would cut the history of every open terminal.
  const apply = () => void dispatch(setScrollbackSize(rows || maxScrollbackSize));
  // The field gets no blur event when its page or its window goes away.
  const applyIfChanged = useEffectEvent(() => (rows || maxScrollbackSize) !== stored && apply());
  useEffect(() => {
    addEventListener("pagehide", applyIfChanged);
    return () => {
      removeEventListener("pagehide", applyIfChanged);
      applyIfChanged();
    };
  }, []);
  return (
    <SettingsSection>
      <SettingsTitle>Scrollback</SettingsTitle>
      <SettingsText>Limit number of terminal rows. Set to 0 to maximum limit size.</SettingsText>
      <InputField
        required
        label="Number of rows"
        className={classes.field}
        value={String(rows)}
        slotProps={numeric}
        onChange={({ target }) => type(target.value)}
        onBlur={apply}
      />
    </SettingsSection>
  );
}
