/*
 * Asks an enterprise user for a role and moves on as soon as a row is pressed. The fieldset takes
 * the focus on mount and handles the arrow keys for the buttons inside it. A press reports the
 * title and then calls onDone; nothing is kept in state here.
 */
import { type KeyboardEvent, useEffect, useRef } from "react";
import { RoleEmblem } from "../../kit/icons/emblems.tsx";
import { defineStyles } from "../../kit/index.ts";
import { useReport } from "../../sign-in/use-report.ts";
import { WizardScreen } from "../../team/parts/wizard.tsx";
import { ChoiceRow } from "../choice-row.tsx";

const EXECUTIVE = "Executive (C-level / VP / Director / Head)";
const ROLES = [EXECUTIVE, "Finance", "Team lead", "Individual contributor", "External consultant"];

/**
 * Shortens the long executive label for the report and passes the others as they are: "Finance"
 * stays "Finance".
 */
const mapToRoleTitle = (title: string) => (title === EXECUTIVE ? "C-level" : title);

const useStyles = defineStyles()({
  list: {
    display: "flex",
    flexDirection: "column",
    gap: 8,
    minWidth: 0,
    margin: 0,
    padding: 0,
    border: "none",
    outline: "none",
  },
});

/** The title is only reported: neither the device nor the service stores it. */
export function SelectRole({ onDone }: { onDone(): void }) {
  const { classes } = useStyles();
  const report = useReport();
  const list = useRef<HTMLFieldSetElement>(null);
  // With the focus on the fieldset, arrow keys reach moveFocus before a row has been focused.
  useEffect(() => list.current?.focus(), []);

  const moveFocus = (event: KeyboardEvent) => {
    if (event.key !== "ArrowDown" && event.key !== "ArrowUp") return;
    event.preventDefault();
    const rows = [...event.currentTarget.querySelectorAll("button")];
    // This is -1 while the fieldset itself has the focus: ArrowDown then gives (−1 + 1) % 5 = 0,
    // the first row, and ArrowUp gives 0 - 1 = -1, which at() reads as the last. The same sums
    // wrap around at both ends of the list.
    const current = rows.indexOf(event.target as HTMLButtonElement);
    rows.at(event.key === "ArrowDown" ? (current + 1) % rows.length : Math.max(current, 0) - 1)?.focus();
  };
  const choose = (title: string) => {
    report("titleSelected", { roleTitle: mapToRoleTitle(title) });
    onDone();
  };

  return (
    <WizardScreen picture={<RoleEmblem />} title="What title best describes your role?">
      <fieldset ref={list} aria-label="Roles" tabIndex={-1} className={classes.list} onKeyDown={moveFocus}>
        {ROLES.map((title) => (
          <ChoiceRow key={title} title={title} onClick={() => choose(title)} />
        ))}
      </fieldset>
    </WizardScreen>
  );
}
