/*
 * Picks the content of the sliding panel from the controller's form type and passes on the shared
 * commands and the close handler. At most one of the three contents is rendered, as they compare
 * the same value with different names.
 */
import { ShellHistoryScreen } from "../../command-history/shell-history-screen.tsx";
import { PageSlider, type PageSliderFormController } from "../../forms/index.ts";
import { SnippetForm } from "../form/snippet-form.tsx";
import { SnippetsPackageForm } from "../form/snippets-package-form.tsx";
import type { SnippetCommands, SnippetOrPackage } from "./use-snippet-commands.ts";

interface SnippetsSliderProps {
  slider: PageSliderFormController<SnippetOrPackage>;
  commands: SnippetCommands;
}

/** The screen's panel: the form of a snippet or a package, or the shell history. */
export function SnippetsSlider({ slider, commands }: SnippetsSliderProps) {
  // The snippet form is also held back until there is a root form id, which it needs to find its
  // state. The package form takes no id.
  const { formType, rootFormId, onCloseSlider: onClose } = slider;
  return (
    <PageSlider controller={slider}>
      {formType === "snippet" && rootFormId && (
        <SnippetForm formId={rootFormId} commands={commands} onClose={onClose} />
      )}
      {formType === "snippetsPackage" && <SnippetsPackageForm commands={commands} onClose={onClose} />}
      {formType === "historyCommands" && <ShellHistoryScreen onClose={onClose} />}
    </PageSlider>
  );
}
