import { useState } from "react";
import { useStore } from "react-redux";
import { Snippet } from "#shared/records/snippet.ts";
import { applyVaultConfig } from "#shared/records/vault.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { SIDE_PANEL_DEFAULT_WIDTH } from "#shared/state/sidepanel.ts";
import { defaultVaultToSaveSelector } from "#shared/state/vaults.ts";
import { EntitySubForm } from "../../forms/index.ts";
import { leaveIfChanged, saveIfPossible } from "../../forms/slider/leave-form.ts";
import { RightSlider } from "../../kit/index.ts";
import { SnippetFormFields } from "../../snippets/form/snippet-form-fields.tsx";
import { changeSnippetVault } from "../../snippets/form/snippet-rules.ts";
import { useSnippetForm } from "../../snippets/form/use-snippet-form.ts";
import { AddTargetsScreen } from "../../snippets/targets/add-targets-screen.tsx";
import { holdsKeyboard } from "../../terminal/keyboard-holder.ts";
import { useLeaving } from "./use-leaving.ts";

interface SidePanelSnippetFormProps {
  isOpen: boolean;
  /** The panel is closed, or shows another form. This one keeps what was typed, and comes back with it. */
  isHidden: boolean;
  editedSnippet?: Snippet;
  onDismiss: () => void;
}

/** The form of a snippet over the side panel. Closing it saves it. */
export function SidePanelSnippetForm({
  isOpen,
  isHidden,
  editedSnippet,
  onDismiss,
}: SidePanelSnippetFormProps) {
  const { getState } = useStore<RootState>();
  const [snippet] = useState(
    () => editedSnippet ?? new Snippet(applyVaultConfig(defaultVaultToSaveSelector(getState()))),
  );
  const form = useSnippetForm(snippet);
  const [isAddingTargets, setAddingTargets] = useState(false);
  const close = useLeaving({
    isOpen,
    leave: () => leaveIfChanged(form),
    save: () => saveIfPossible(form),
    onLeft() {
      // The form stays on the page, and what was discarded must not hold up the window's closing.
      form.resetForm();
      onDismiss();
    },
  });

  return (
    <RightSlider
      {...holdsKeyboard}
      variant="terminal"
      width={SIDE_PANEL_DEFAULT_WIDTH}
      open={isOpen && !isHidden}
      onClose={close}
    >
      <EntitySubForm
        form={form}
        title={editedSnippet ? "Edit Snippet" : "New Snippet"}
        onChangeVault={(target) => changeSnippetVault(form, target)}
        onSaved={onDismiss}
        onClose={form.wasRemoved ? onDismiss : close}
      >
        <SnippetFormFields form={form} onEditTargets={() => setAddingTargets(true)} />
        <AddTargetsScreen isOpen={isAddingTargets} form={form} onClose={() => setAddingTargets(false)} />
      </EntitySubForm>
    </RightSlider>
  );
}
