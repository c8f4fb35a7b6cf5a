import { useEffect, useState } from "react";
import { useDispatch } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import {
  ActionRow,
  CheckIcon,
  CodeLine,
  defineStyles,
  Input,
  RowButton,
  useClickOrDoubleClick,
} from "../kit/index.ts";

const SAVED_SHOWN_MS = 5000;

type RowState = "unsaved" | "expanded" | "editing" | "saving" | "saved";

const afterClick: Partial<Record<RowState, RowState>> = { unsaved: "expanded", expanded: "unsaved" };

interface HistoryCommandItemProps {
  script: string;
  onPaste?: () => void;
  /** Tells whether the snippet was stored. */
  onSave: (label: string) => Promise<boolean>;
}

const useStyles = defineStyles()({
  label: {
    flex: 1,
    color: "var(--text-primary)",
    "& input": { padding: 0, background: "none", color: "inherit" },
  },
  saved: { display: "flex", alignItems: "center", gap: 5, color: "var(--universal-positive)", fontSize: 12 },
});

/** A past command, which can be read in full, pasted, and saved as a snippet under a label. */
export function HistoryCommandItem({ script, onPaste, onSave }: HistoryCommandItemProps) {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const [state, setState] = useState<RowState>("unsaved");
  const [label, setLabel] = useState("");
  const click = useClickOrDoubleClick(() => setState((shown) => afterClick[shown] ?? shown), onPaste);
  useEffect(() => {
    if (state !== "saved") return;
    const timer = setTimeout(setState, SAVED_SHOWN_MS, "unsaved");
    return () => clearTimeout(timer);
  }, [state]);

  async function save(): Promise<void> {
    if (state !== "editing") return;
    setState("saving");
    if (!(await onSave(label))) return setState("editing");
    setLabel("");
    setState("saved");
  }

  if (state === "editing" || state === "saving") {
    return (
      <ActionRow
        expandedText={script}
        actions={
          <RowButton progress={state === "saving"} onClick={save}>
            Done
          </RowButton>
        }
      >
        <Input
          autoFocus
          className={classes.label}
          placeholder="Set a label"
          inputProps={{ maxLength: 50 }}
          value={label}
          onChange={({ target }) => setLabel(target.value)}
          onKeyDown={(event) => {
            if (event.nativeEvent.isComposing) return;
            if (event.key === "Enter") void save();
            if (event.key !== "Escape") return;
            event.stopPropagation();
            setState("unsaved");
          }}
        />
      </ActionRow>
    );
  }

  if (state === "saved") {
    return (
      <ActionRow onClick={click}>
        <CodeLine>{script}</CodeLine>
        <span role="status" className={classes.saved}>
          <CheckIcon />
          Saved
        </span>
      </ActionRow>
    );
  }

  const edit = () => {
    setState("editing");
    dispatch(analytics("saveHistoryCommandButtonPressed"));
  };
  const actions = (
    <>
      <RowButton onClick={edit}>Save</RowButton>
      {onPaste && <RowButton onClick={onPaste}>Paste</RowButton>}
    </>
  );
  return (
    <ActionRow expandedText={state === "expanded" ? script : undefined} actions={actions} onClick={click}>
      {state === "unsaved" && <CodeLine>{script}</CodeLine>}
    </ActionRow>
  );
}
