/*
 * Sets up a snippet's form whose edits wait for a request to save, with the same validity rule as
 * the self-saving form. A save is passed on to the snippet's entry in formTypes, and creation and
 * editing are reported separately.
 */
import { useDispatch } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { Snippet } from "#shared/records/snippet.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { formTypes, useManualSaveForm } from "../../forms/index.ts";
import { newSnippetCreated } from "../../sessions/snippet-analytics.ts";
import { SNIPPET_FORM_ORIGIN, useIsSnippetValid } from "./snippet-rules.ts";

/** The state of a snippet's form that is saved on request. */
export function useSnippetForm(entity: Snippet) {
  const dispatch = useDispatch();
  const runner = useWorkflows();
  return useManualSaveForm<Snippet>({
    entity,
    EntityClass: Snippet,
    getIsValidForSaving: useIsSnippetValid(),
    savesEdits: true,
    saveEntity(snippet, edit) {
      // A new snippet has neither id, so it is not reported as edited; onNewEntityCreated reports
      // it instead. A stored one that lacks a cloud id is reported by its local id, and -1 stands
      // for no package.
      const snippetID = snippet.id ?? snippet.local_id;
      if (snippetID !== null) {
        const snippetPackageID = snippet.package?.id ?? snippet.package?.local_id ?? -1;
        dispatch(
          analytics("snippetEdited", { snippetID, snippetPackageID, aianalyticsID: snippet.aianalyticsID }),
        );
      }
      return formTypes.snippet.save!(runner, snippet, edit);
    },
    onNewEntityCreated: (saved) => dispatch(newSnippetCreated(saved, SNIPPET_FORM_ORIGIN)),
  });
}
