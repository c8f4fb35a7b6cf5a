/*
 * Shows the switch for detecting a host's operating system and, folded away below it, the script
 * that does so. The switch writes to the store, while the folding is local state and starts closed
 * whenever the section is mounted. The script can be read and copied but not changed: the field
 * gets a constant and has no change handler.
 */
import { useState } from "react";
import { detectOSDefaultShellScript } from "#shared/connecting/host-os.ts";
import { detectOSSelector, disableDetectOS, enableDetectOS } from "#shared/state/terminal-settings.ts";
import { SettingsSection, SettingsText, SettingsTitle } from "../../base/settings/settings-layout.tsx";
import { Button } from "../../kit/buttons/button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { InputField } from "../../kit/forms/input-field.tsx";
import { DownArrowIcon } from "../../kit/icons/interface-icons.tsx";
import { Collapse } from "../../kit/layout/movements.tsx";
import { either, StateSwitch } from "./state-switch.tsx";

/**
 * The arrow always points down in the icon, and `turned` flips it by 180 degrees while the script
 * is open. The textarea rule is nested because the class goes on the field around it.
 */
const useStyles = defineStyles()({
  header: { margin: "-4px -10px", fontWeight: 400 },
  arrow: { transition: "transform 0.2s" },
  turned: { transform: "rotate(180deg)" },
  script: { marginTop: 20, "& textarea": { fontFamily: '"Source Code Pro", monospace', fontSize: 12 } },
});

export function DetectOsSection() {
  const { classes, cx } = useStyles();
  // Drives three things at once: the arrow, `aria-expanded` for screen readers, and the collapse,
  // which takes the field out of the page when closed.
  const [isOpen, setOpen] = useState(false);
  return (
    <SettingsSection>
      <SettingsTitle>Detect Host Operating System</SettingsTitle>
      <SettingsText>
        This option will execute a script when connecting to a host for the first time to detect its operating
        system. This will allow Vellmar to show a corresponding OS icon in the list of hosts.
      </SettingsText>
      <SettingsText>
        The script will be executed only if server didn't return anything about its OS.
      </SettingsText>
      <StateSwitch
        label="Detect OS"
        selector={detectOSSelector}
        toAction={either(enableDetectOS, disableDetectOS)}
      />
      <div>
        <Button
          size="medium"
          variant="ghost"
          aria-expanded={isOpen}
          className={classes.header}
          rightIcon={<DownArrowIcon className={cx(classes.arrow, isOpen && classes.turned)} />}
          onClick={() => setOpen(!isOpen)}
        >
          Detect OS Script
        </Button>
        <Collapse in={isOpen} unmountOnExit>
          <InputField
            fullWidth
            multiline
            label="Script"
            value={detectOSDefaultShellScript}
            className={classes.script}
            slotProps={{ htmlInput: { readOnly: true, spellCheck: false } }}
          />
        </Collapse>
      </div>
    </SettingsSection>
  );
}
