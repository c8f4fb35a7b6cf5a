/*
 * Edits the saved targets of a snippet in a slider over its form. The picks live in local state
 * that starts from the snippet's current targets and is changed by the tree. Nothing reaches the
 * form before Save, which turns the picked ids back into hosts and stores them; closing in any
 * other way drops the picks.
 */
import { useState } from "react";
import type { Snippet } from "#shared/records/snippet.ts";
import { type EntityForm, FormSlider, useEntitySelector } from "../../forms/index.ts";
import { Button } from "../../kit/index.ts";
import { pickedAmong, saveTargets } from "./save-targets.ts";
import { TargetHostsTree } from "./target-hosts-tree.tsx";
import { selectionOf } from "./target-selection.ts";

interface AddTargetsProps {
  form: EntityForm<Snippet>;
  onClose: () => void;
}

/** Slides over a snippet's form to choose its saved targets among the hosts of its vault. */
export function AddTargetsScreen({ isOpen, ...props }: AddTargetsProps & { isOpen: boolean }) {
  return (
    <FormSlider open={isOpen} onClose={props.onClose}>
      <AddTargets {...props} />
    </FormSlider>
  );
}

function AddTargets({ form, onClose }: AddTargetsProps) {
  const snippet = form.editableEntity;
  const hosts = useEntitySelector("hosts");
  const groups = useEntitySelector("groups");
  const [selection, setSelection] = useState(() => selectionOf(snippet.targetHosts));
  const save = () => {
    onClose();
    // Ids that match none of `hosts` fall out here, so saving also removes targets whose host is
    // no longer there.
    saveTargets(form, pickedAmong(hosts, selection));
  };
  return (
    <TargetHostsTree
      title="Add targets"
      vault={snippet}
      hosts={hosts}
      groups={groups}
      selection={selection}
      onChange={setSelection}
      onClose={onClose}
    >
      <Button color="accent" onClick={save}>
        Save
      </Button>
    </TargetHostsTree>
  );
}
