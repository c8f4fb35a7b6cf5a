import { useEffect, useRef, useState } from "react";
import { useStore } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import {
  defaultWorkspaceTemplateName,
  type WorkspaceTemplate,
} from "#shared/workspaces/workspace-template.ts";
import { defineStyles } from "../kit/define-styles.ts";
import { PencilIcon, TrashIcon } from "../kit/icons/interface-icons.tsx";
import { bareInput } from "../kit/shared-rules.ts";
import { pluralize } from "../kit/text/format-counts.ts";
import { ConnectionIcon } from "../tabs/items/connection-status-icon.tsx";
import { selectNewTabPosition } from "../tabs/new-tab-position.ts";
import { TabControl } from "../tabs/tab-control.tsx";
import { holdsKeyboard } from "../terminal/keyboard-holder.ts";
import { useWorkspaceTemplateActions } from "../workspaces/use-workspace-template-actions.ts";
import { openWorkspaceTemplate } from "../workspaces/workspace-actions.ts";
import { selectOnly } from "./list-selection.ts";
import { NewTabSection, useRowTextClasses, useSectionSelection } from "./new-tab-section.tsx";

const useStyles = defineStyles()({
  button: { "--tab-control-size": "26px", margin: "0 -3px", color: "var(--row-button-color)" },
  editor: {
    ...bareInput,
    flex: 1,
    font: "inherit",
  },
});

interface WorkspaceTemplatesSectionProps {
  templates: readonly WorkspaceTemplate[];
  onScreen: boolean;
  /** The newest template without a name waits for one. */
  hasDraft: boolean;
  onDraftNamed: () => void;
}

export function WorkspaceTemplatesSection({
  templates,
  onScreen,
  hasDraft,
  onDraftNamed,
}: WorkspaceTemplatesSectionProps) {
  const { classes } = useStyles();
  const texts = useRowTextClasses();
  const store = useStore<RootState>();
  const actions = useWorkspaceTemplateActions();
  const [selection, setSelection] = useSectionSelection(onScreen);
  const list = useRef<HTMLDivElement>(null);
  const [renamedId, setRenamedId] = useState<number>();
  const draftId = hasDraft ? templates.find(({ label }) => label === "")?.local_id : undefined;
  const editedId = draftId ?? renamedId;

  const openTemplates = (chosen: WorkspaceTemplate[]) => {
    const targetTabPosition = selectNewTabPosition(store.getState());
    for (const template of chosen) {
      store.dispatch(
        openWorkspaceTemplate({ template, targetTabPosition, connectionOrigin: "Workspace Template" }),
      );
    }
  };

  const finishEditing = (template: WorkspaceTemplate, label: string, keepsFocus: boolean) => {
    actions.renameWorkspaceTemplate(template, label);
    setRenamedId(undefined);
    if (template.local_id === draftId) onDraftNamed();
    if (!keepsFocus) return;
    list.current?.focus();
    setSelection(selectOnly(template.local_id!));
  };

  const remove = (id: number) => {
    actions.deleteWorkspaceTemplate(id);
    setSelection({ ...selection, ids: selection.ids.filter((other) => other !== id) });
    store.dispatch(analytics("workspaceTemplateDeleted"));
  };

  const drawTemplate = (template: WorkspaceTemplate) => {
    const id = template.local_id!;
    if (id === editedId)
      return <LabelEditor label={template.label} onDone={(...done) => finishEditing(template, ...done)} />;
    const count = template.workspaceTerminals.length;
    return (
      <>
        <span className={texts.label}>{template.label}</span>
        <span className={texts.detail}>
          {count} {pluralize("connection", count)}
        </span>
        <TabControl
          label="Rename workspace template"
          className={classes.button}
          onClick={() => {
            list.current?.focus();
            setRenamedId(id);
            setSelection(selectOnly(id));
          }}
        >
          <PencilIcon />
        </TabControl>
        <TabControl label="Delete workspace template" className={classes.button} onClick={() => remove(id)}>
          <TrashIcon />
        </TabControl>
      </>
    );
  };

  return (
    <NewTabSection
      title="Workspace templates"
      items={templates}
      selection={selection}
      onSelect={setSelection}
      onSubmit={openTemplates}
      listRef={list}
      shownId={editedId}
    >
      {(template) => (
        <>
          <ConnectionIcon iconType="workspace" />
          {drawTemplate(template)}
        </>
      )}
    </NewTabSection>
  );
}

interface LabelEditorProps {
  label: string;
  /** Called once. `keepsFocus` is false when the user has gone elsewhere. */
  onDone: (label: string, keepsFocus: boolean) => void;
}

/** Only Enter changes a name; a template that has none gets one however the editor is left. */
function LabelEditor({ label, onDone }: LabelEditorProps) {
  const input = useRef<HTMLInputElement>(null);
  const isDone = useRef(false);
  const finish = (text: string, keepsFocus: boolean) => {
    if (isDone.current) return;
    isDone.current = true;
    onDone(text, keepsFocus);
  };
  const leave = (text: string, keepsFocus: boolean) =>
    finish(label || text.trim() || defaultWorkspaceTemplateName, keepsFocus);
  useEffect(() => {
    input.current!.focus();
    input.current!.select();
  }, []);
  return (
    <input
      ref={input}
      {...holdsKeyboard}
      className={useStyles().classes.editor}
      placeholder="New Workspace"
      defaultValue={label}
      spellCheck={false}
      onClick={(event) => event.stopPropagation()}
      onBlur={({ target }) => leave(target.value, false)}
      onKeyDown={({ key, nativeEvent, currentTarget: { value } }) => {
        if (nativeEvent.isComposing) return;
        if (key === "Enter" && value.trim()) finish(value.trim(), true);
        if (key === "Escape") leave(value, true);
      }}
    />
  );
}
