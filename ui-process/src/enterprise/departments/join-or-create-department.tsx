/*
 * Lets the user join an existing department or start the one just named. The departments in the
 * store are ranked against the entered name and city; the best one is shown openly, the others
 * wait behind a toggle, and the user's own comes last. Every row leads to the same function, which
 * reports the choice, sends the matching request and tells the parent whether it was a join or a
 * creation. A failure on the way goes to setError.
 */
import { mdiOfficeBuildingOutline } from "@mdi/js";
import { useState } from "react";
import { useSelector } from "react-redux";
import type { EnterpriseDepartment, EnterpriseLocation } from "#shared/cloud/enterprise.ts";
import { enterpriseDepartmentsSelector } from "#shared/state/enterprise-plan.ts";
import { userDisplayedNameSelector } from "#shared/state/user.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { Button, Collapse, createPathIcon, defineStyles, Typography } from "../../kit/index.ts";
import { useReport } from "../../sign-in/use-report.ts";
import { Chevron } from "../../team/parts/chevron.tsx";
import { WizardScreen } from "../../team/parts/wizard.tsx";
import { ChoiceRow } from "../choice-row.tsx";
import { EnterpriseLogo } from "../enterprise-logo.tsx";
import type { StepProps } from "../step-props.ts";
import { askToJoinDepartment, foundDepartment } from "./department-requests.ts";
import { sortDepartments } from "./sort-departments.ts";

interface JoinOrCreateDepartmentProps extends StepProps<"join" | "create"> {
  selectedLocation: EnterpriseLocation;
  enteredDepartmentName: string;
}

const OfficeIcon = createPathIcon("OfficeIcon", mdiOfficeBuildingOutline, 20);

const useStyles = defineStyles()({
  rows: { display: "flex", flexDirection: "column", gap: 8 },
  others: { alignSelf: "flex-start" },
  label: { marginTop: 10 },
});

export function JoinOrCreateDepartment({
  selectedLocation,
  enteredDepartmentName,
  onDone,
  setError,
}: JoinOrCreateDepartmentProps) {
  const { classes } = useStyles();
  const runner = useWorkflows();
  const report = useReport();
  const departments = useSelector(enterpriseDepartmentsSelector);
  // Undefined until a row is clicked. From then on it disables all rows and marks the chosen one
  // as loading.
  const [selectedId, setSelectedId] = useState<number>();
  const [areOthersShown, setOthersShown] = useState(false);
  // With no departments at all, mostRelevant is undefined and others is empty, so only the row for
  // a new department is drawn.
  const [mostRelevant, ...others] = sortDepartments({
    departments,
    enteredDepartmentName,
    enteredDepartmentCity: selectedLocation.city,
  });
  // Shaped like a real department so that it can share the row drawing. Its id of -1 must differ
  // from every listed id, or two rows would show the spinner at once. Only its name and location
  // are sent when it is created.
  const ownDepartment: EnterpriseDepartment = {
    id: -1,
    name: enteredDepartmentName,
    filled_slots_count: 0,
    location: selectedLocation,
    owner: "you",
    owner_name: useSelector(userDisplayedNameSelector) ?? "",
  };

  async function choose(department: EnterpriseDepartment, position: number): Promise<void> {
    // Compared by reference. This works although the object is rebuilt on each render, because the
    // click handler and this function come from the same render and hold the same object.
    const isOwn = department === ownDepartment;
    // Set before the first await, so the rows are disabled while the request runs and a second
    // click cannot send another.
    setSelectedId(department.id);
    report("departmentSelected", {
      isOwner: isOwn ? "yes" : "no",
      nearbyDepartmentsCount: departments.length,
      departmentPosition: position,
      eventDepartmentLocation: selectedLocation.text,
      selectedDepartmentLocation: department.location.text,
    });
    if (isOwn) {
      await foundDepartment(runner, department);
      return onDone("create");
    }
    // The report and onDone follow only after both the join request and the profile refresh have
    // succeeded. If either fails, the promise rejects and the row's catch passes the error on.
    await askToJoinDepartment(runner, department.id);
    report("departmentAccessRequestSent");
    onDone("join");
  }

  // The position is only for the report: 0 is the user's own department, 1 the most relevant, and
  // the others count from 2, so the first one behind the toggle is 2.
  const drawDepartment = (department: EnterpriseDepartment, position: number) => {
    const { id, name, owner, owner_name } = department;
    return (
      <ChoiceRow
        key={id}
        icon={<OfficeIcon />}
        title={name}
        subtitle={`Managed by: ${owner_name ? `${owner_name} (${owner})` : owner}`}
        isLoading={id === selectedId}
        disabled={selectedId !== undefined}
        onClick={() => choose(department, position).catch(setError)}
      />
    );
  };
  const toggleOthers = () => {
    // Reported on opening only, not on closing. The count adds the most relevant department back:
    // four others give 5.
    if (!areOthersShown)
      report("otherDepartmentsButtonPressed", { nearbyDepartmentsCount: others.length + 1 });
    setOthersShown(!areOthersShown);
  };

  // After a choice, the toggle keeps working only if the chosen row is among the others. Otherwise
  // it is disabled along with the rows. Closed others are unmounted, but the selection survives
  // because it is kept up here.
  return (
    <WizardScreen
      isAtTop
      picture={<EnterpriseLogo />}
      title="We found departments near you"
      description="Join your teammates to get access to shared infrastructure"
    >
      <div className={classes.rows}>
        {mostRelevant && drawDepartment(mostRelevant, 1)}
        {others.length > 0 && (
          <>
            <Button
              size="medium"
              variant="ghost"
              aria-expanded={areOthersShown}
              disabled={selectedId !== undefined && !others.some(({ id }) => id === selectedId)}
              rightIcon={<Chevron isOpen={areOthersShown} />}
              className={classes.others}
              onClick={toggleOthers}
            >
              Other departments {others.length}
            </Button>
            <Collapse in={areOthersShown} unmountOnExit>
              <div className={classes.rows}>
                {others.map((other, index) => drawDepartment(other, index + 2))}
              </div>
            </Collapse>
          </>
        )}
        <Typography color="secondary" className={classes.label}>
          Or start a new department
        </Typography>
        {drawDepartment(ownDepartment, 0)}
      </div>
    </WizardScreen>
  );
}
