import { useMemo, useState } from "react";
import { Group } from "#shared/records/group.ts";
import type { Host } from "#shared/records/host.ts";
import { EntityAutocomplete, FormSlider, useEntitySelector } from "../../forms/index.ts";
import { GroupIcon } from "./form-icons.ts";
import { GroupSubForm } from "./group-sub-form.tsx";

interface ParentGroupFieldProps {
  record: Host | Group;
  disabled: boolean;
  onChange: (group: Group | null) => void;
}

/** Picks the group that a record lies in, makes a new one, or opens the current one. */
export function ParentGroupField({ record, disabled, onChange }: ParentGroupFieldProps) {
  const groups = useEntitySelector("groups");
  const ownId = record instanceof Group ? record.local_id : null;
  // Under itself or one of its descendants, a group would vanish from the screen.
  const options = useMemo(() => {
    const isOutside = (group: Group) =>
      ![group, ...group.parentGroups].some(({ local_id }) => local_id === ownId);
    return groups.filter((group) => group.displayLabel && (ownId === null || isOutside(group)));
  }, [groups, ownId]);
  const parent = record.parentGroups[0];

  const [subForm, setSubForm] = useState<{ isOpen: boolean; groupName?: string; current?: Group }>({
    isOpen: false,
  });
  const close = () => setSubForm((opened) => ({ ...opened, isOpen: false }));
  return (
    <>
      <EntityAutocomplete<Group>
        autocompleteFieldName="group"
        autocompletePlaceholder="Parent Group"
        createEntityLabel="Group"
        startAdornment={<GroupIcon />}
        entityOptions={options}
        autocompleteValue={parent}
        editableEntity={record}
        disabled={disabled}
        changeEntity={(group) => onChange(new Group(group))}
        createNewEntity={(groupName) => setSubForm({ isOpen: true, groupName })}
        handleGroupOpen={() => setSubForm({ isOpen: true, current: parent })}
        onRemove={() => onChange(null)}
      />
      <FormSlider open={subForm.isOpen && !disabled} onClose={close}>
        <GroupSubForm
          groupName={subForm.groupName}
          group={subForm.current}
          hideConfig={record.entityName === "host"}
          onClose={close}
          onGroupCreated={(group) => {
            onChange(group);
            close();
          }}
        />
      </FormSlider>
    </>
  );
}
