/*
 * Connects one snippet's form state to its panel, its menu, its Run button and two screens for
 * choosing targets. The active route in the store decides which of these screens is open, so
 * opening and closing them goes through dispatched actions and not through local state.
 * "saveTargets" edits the targets of the snippet, while "selectTargets" picks hosts for a run.
 */
import { useEffect } from "react";
import { useDispatch, useSelector } from "react-redux";
import { Snippet } from "#shared/records/snippet.ts";
import {
  closeInternalForm,
  EntityFormPanel,
  previewByPageSelectors,
  useCommonForm,
} from "../../forms/index.ts";
import { Button } from "../../kit/index.ts";
import { newSnippetCreated } from "../../sessions/snippet-analytics.ts";
import type { SnippetCommands } from "../screen/use-snippet-commands.ts";
import { useFormMenuItems } from "../screen/use-snippet-menu-items.tsx";
import { AddTargetsScreen } from "../targets/add-targets-screen.tsx";
import { SelectTargetsScreen } from "../targets/select-targets-screen.tsx";
import { openTargetsRoute } from "../targets/targets-routes.ts";
import { SnippetFormFields } from "./snippet-form-fields.tsx";
import { changeSnippetVault, SNIPPET_FORM_ORIGIN, useIsSnippetValid } from "./snippet-rules.ts";

interface SnippetFormProps {
  formId: string;
  commands: SnippetCommands;
  onClose: () => unknown;
}

/** A snippet's form on the Snippets screen. It saves by itself, and runs the snippet on hosts. */
export function SnippetForm({ formId, commands, onClose }: SnippetFormProps) {
  const dispatch = useDispatch();
  const form = useCommonForm<Snippet>({
    formType: "snippet",
    formId,
    entityClass: Snippet,
    isValidForSaving: useIsSnippetValid(),
    handleEntitySaved: ({ savedEntity }) => dispatch(newSnippetCreated(savedEntity, SNIPPET_FORM_ORIGIN)),
  });
  const snippet = form.editableEntity;
  const menuItems = useFormMenuItems(form, commands);
  // Without form navigation in the store the route is undefined, and both target screens are
  // closed.
  const route = useSelector(previewByPageSelectors.snippet.formNavigation)?.activeFormRoute;
  const closeRoute = () => void dispatch(closeInternalForm({ page: "snippet" }));
  // The right to edit can be lost while the targets are being chosen.
  useEffect(() => {
    // Only the route that changes the snippet is closed. Having the route among the dependencies
    // also catches a screen that is opened when the form is already disabled.
    if (form.isDisabled && route === "saveTargets") closeRoute();
  }, [form.isDisabled, route]);

  // Takes the snippet as it stands in the form, including edits made since it was opened. The
  // button depends on the script alone, so a form that is disabled for editing still offers the
  // run.
  const run = () => commands.executeSnippetOnHosts(snippet, "SnippetEditFormButton");
  return (
    <EntityFormPanel
      form={form}
      title={snippet.local_id === null ? "New Snippet" : "Edit Snippet"}
      menuLabel="Snippet form extra options"
      menuItems={menuItems}
      onChangeVault={(target) => changeSnippetVault(form, target)}
      onClose={onClose}
      footer={
        <Button color="accent" disabled={snippet.script === ""} onClick={run}>
          Run
        </Button>
      }
    >
      <SnippetFormFields form={form} onEditTargets={() => dispatch(openTargetsRoute("saveTargets"))} />
      <AddTargetsScreen isOpen={route === "saveTargets"} form={form} onClose={closeRoute} />
      <SelectTargetsScreen
        isOpen={route === "selectTargets"}
        form={form}
        onRun={(hosts) => commands.runOnPickedHosts(snippet, hosts)}
        onClose={closeRoute}
      />
    </EntityFormPanel>
  );
}
