/*
 * Asks for the name of a department at a location chosen before, and offers a way back to change
 * that location. The text is kept in local state, checked for the Continue button, and handed to
 * the parent trimmed. Submitting locks the screen's buttons, and the parent decides what comes
 * next.
 */
import { mdiMapMarkerOutline } from "@mdi/js";
import { useState } from "react";
import type { EnterpriseLocation } from "#shared/cloud/enterprise.ts";
import { Button, createPathIcon, defineStyles, IconButton, InputField, PencilIcon } from "../../kit/index.ts";
import { useReport } from "../../sign-in/use-report.ts";
import { WizardScreen } from "../../team/parts/wizard.tsx";
import { EnterpriseLogo } from "../enterprise-logo.tsx";
import { isValidName } from "../step-props.ts";

interface EnterDepartmentNameProps {
  location: EnterpriseLocation;
  onBack(): void;
  onDone(name: string): void;
}

/**
 * Drawn before the place, whose text loses everything from its last comma on: "Berlin, Germany"
 * shows as "Berlin", "Austin, Texas, USA" as "Austin, Texas", and "Singapore" stays whole.
 */
const PinIcon = createPathIcon("PinIcon", mdiMapMarkerOutline);

const useStyles = defineStyles()({ place: { display: "inline-flex", alignItems: "center", gap: 5 } });

/** A place's text ends with its country, unless it is only one name. */
const dropCountryPartFromLocation = (text: string) => text.replace(/,[^,]*$/, "");

export function EnterDepartmentName({ location, onBack, onDone }: EnterDepartmentNameProps) {
  const { classes } = useStyles();
  const report = useReport();
  const [name, setName] = useState("");
  // Shows progress on Continue and disables the way back, so that the location cannot change under
  // a name already handed over. Nothing here sets it back.
  const [isSubmitted, setSubmitted] = useState(false);
  // The report and the parent get the same trimmed name, so "  Platform " goes out as "Platform"
  // while the field keeps what was typed.
  const submit = () => {
    setSubmitted(true);
    report("departmentNameSet", { eventDepartmentName: name.trim() });
    onDone(name.trim());
  };
  return (
    <WizardScreen
      width={360}
      picture={<EnterpriseLogo />}
      title="Enter your department name"
      description={
        <span className={classes.place}>
          <PinIcon />
          {dropCountryPartFromLocation(location.text)}
          <IconButton
            size="small"
            aria-label="Change location"
            disabled={isSubmitted}
            onClick={() => onBack()}
          >
            <PencilIcon />
          </IconButton>
        </span>
      }
      right={
        <Button type="submit" color="accent" disabled={!isValidName(name)} progress={isSubmitted}>
          Continue
        </Button>
      }
      onSubmit={submit}
    >
      <InputField
        fullWidth
        autoFocus
        name="name"
        autoComplete="off"
        placeholder="Department name"
        slotProps={{ htmlInput: { maxLength: 100 } }}
        value={name}
        onChange={({ target }) => setName(target.value)}
      />
    </WizardScreen>
  );
}
