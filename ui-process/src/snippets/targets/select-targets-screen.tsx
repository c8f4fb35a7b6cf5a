/*
 * Asks for the hosts of a single run and can save them as the snippet's targets on the way. One
 * selection of ids is read twice: against the hosts of all selected vaults for the run, and
 * against those of the form for saving. The state of the save switch lies in the Redux store,
 * while the picks are local and start out empty.
 */
import { useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import type { Host } from "#shared/records/host.ts";
import type { Snippet } from "#shared/records/snippet.ts";
import { groupsSelector, hostsSelector } from "#shared/state/entity-selectors.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { setSaveToggleForRunSnippet } from "#shared/state/run-snippet.ts";
import { type EntityForm, FormSlider, useEntitySelector } from "../../forms/index.ts";
import { Button, Switcher, Typography } from "../../kit/index.ts";
import { pickedAmong, saveTargets } from "./save-targets.ts";
import { TargetHostsTree } from "./target-hosts-tree.tsx";
import { selectionOf } from "./target-selection.ts";

const MOST_TARGETS = 100;

interface SelectTargetsProps {
  form: EntityForm<Snippet>;
  onRun: (hosts: Host[]) => void;
  onClose: () => void;
}

/** Slides over the form of a snippet that is to run and has no targets. It offers the hosts of all selected vaults. */
export function SelectTargetsScreen({ isOpen, ...props }: SelectTargetsProps & { isOpen: boolean }) {
  return (
    <FormSlider open={isOpen} onClose={props.onClose}>
      <SelectTargets {...props} />
    </FormSlider>
  );
}

function SelectTargets({ form, onRun, onClose }: SelectTargetsProps) {
  const dispatch = useDispatch();
  const hosts = useSelector(hostsSelector);
  const groups = useSelector(groupsSelector);
  const hostsOfVault = useEntitySelector("hosts");
  const saveToggle = useSelector((state: RootState) => state.runSnippet.saveToggle);
  const [selection, setSelection] = useState(() => selectionOf([]));
  const picked = pickedAmong(hosts, selection);
  // A record may only refer to records of its own vault.
  const storable = pickedAmong(hostsOfVault, selection);
  // A disabled form hides the switch, so a toggle that is still on in the store must not lead to a
  // save.
  const savesTargets = saveToggle && !form.isDisabled;

  // The run gets every picked host, even those that cannot be saved. With 3 picked and 2 of them
  // in the snippet's vault, 2 are saved and 3 run.
  function run(): void {
    onClose();
    if (savesTargets) saveTargets(form, storable);
    onRun(picked);
  }

  // The limit goes first, as it also disables Run: 100 hosts pass, 101 do not. If neither case
  // holds, the value is false and no note is drawn.
  const note =
    picked.length > MOST_TARGETS
      ? `A snippet can run on at most ${MOST_TARGETS} hosts at once.`
      : savesTargets &&
        storable.length < picked.length &&
        "Only hosts in the snippet's vault are saved as targets.";
  return (
    <TargetHostsTree
      title="Select targets"
      hosts={hosts}
      groups={groups}
      selection={selection}
      onChange={setSelection}
      onClose={onClose}
    >
      {!form.isDisabled && (
        <Switcher
          fullWidth
          label="Save targets"
          checked={saveToggle}
          onChange={(isOn) => dispatch(setSaveToggleForRunSnippet(isOn))}
        />
      )}
      {note && (
        <Typography color="secondary" fontSize={12}>
          {note}
        </Typography>
      )}
      <Button color="accent" disabled={picked.length === 0 || picked.length > MOST_TARGETS} onClick={run}>
        Run
      </Button>
    </TargetHostsTree>
  );
}
