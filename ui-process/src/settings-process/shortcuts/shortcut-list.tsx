/*
 * Lists two rows of modifiers, for tabs and for panes, followed by a row for each available
 * action, and lets one row be edited at a time. A row asks to start, then submits its keys, and
 * `submit` passes a real change to the manager and tells the parent. Warnings about keys in use
 * search the actions alone, not the modifier rows.
 */
import { useState } from "react";
import { generateAvailableActions } from "#shared/shortcuts/available-actions.ts";
import type { ShortcutScheme } from "#shared/shortcuts/scheme.ts";
import type { ShortcutSchemesManager } from "#shared/shortcuts/shortcut-schemes-manager.ts";
import { useReport } from "../../sign-in/use-report.ts";
import { ColumnHeader, ShortcutRow } from "./shortcut-row.tsx";

interface ShortcutListProps {
  manager: ShortcutSchemesManager;
  scheme: ShortcutScheme;
  onChanged(): void;
}

interface Row {
  type: string;
  description: string;
  shortcut: string | null;
  /** The keys that go with a row of modifiers. */
  suffix?: string;
}

export function ShortcutList({ manager, scheme, onChanged }: ShortcutListProps) {
  const report = useReport();
  // The type marks the row being edited. The id links the report of an edit's start with the
  // report of its change.
  const [edit, setEdit] = useState<{ type: string; id: string }>();
  // An action with no entry in the scheme gets null, the same as one whose shortcut was removed.
  const actions: Row[] = generateAvailableActions().map(({ type, actionName }) => ({
    type,
    description: actionName,
    shortcut: scheme.shortcuts.find((entry) => entry.type === type)?.shortcut ?? null,
  }));
  const rows: Row[] = [
    { type: "mod", description: "Switch to specific Tab [1…9]", shortcut: scheme.mod, suffix: "[1…9]" },
    {
      type: "paneMod",
      description: "Move focus between Workspace terminals",
      shortcut: scheme.paneMod,
      suffix: "arrows",
    },
    ...actions,
  ];

  const start = ({ type, shortcut }: Row) => {
    const id = crypto.randomUUID();
    setEdit({ type, id });
    report("shortcutEditingStarted", { oldShortcut: shortcut ?? "Disabled", editId: id });
  };
  const submit = ({ type, shortcut: old, suffix }: Row, shortcut: string | null) => {
    // Comes first so that the row also leaves editing when the submitted keys change nothing.
    // `edit` below still holds this render's value, so its id can be reported.
    setEdit(undefined);
    // The modifiers of tabs and panes can be changed, but not removed.
    if (shortcut === old || (suffix && !shortcut)) return;
    if (type === "mod") manager.changeTabsModifier(shortcut!);
    else if (type === "paneMod") manager.changePanesModifier(shortcut!);
    else manager.changeShortcutByType({ type, shortcut });
    report("shortcutChanged", {
      oldShortcut: old ?? "Disabled",
      newShortcut: shortcut ?? "Disabled",
      editId: edit?.id,
    });
    onChanged();
  };

  return (
    <div>
      <ColumnHeader />
      {rows.map((row) => (
        <ShortcutRow
          key={row.type}
          description={row.description}
          shortcut={row.shortcut}
          suffix={row.suffix}
          isEditing={edit?.type === row.type}
          findHolder={(keys) =>
            actions.find(({ type, shortcut }) => type !== row.type && shortcut === keys)?.description
          }
          onStart={() => start(row)}
          onSubmit={(shortcut) => submit(row, shortcut)}
        />
      ))}
    </div>
  );
}
