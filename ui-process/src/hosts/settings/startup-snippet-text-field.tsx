/*
 * Lets the user pick a startup snippet or type a command, and stores the choice in the SSH
 * settings. A typed command is first matched against the existing snippets; only if none has the
 * same script is a new one saved, and the record refers to it after that save has succeeded. An
 * inherited snippet appears only as the placeholder.
 */
import { useMemo } from "react";
import { useDispatch } from "react-redux";
import { setSnippet } from "#shared/actions/entities.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { Snippet } from "#shared/records/snippet.ts";
import { extractVaultConfig } from "#shared/vaults/vault-record.ts";
import { noticingFailure } from "../../base/snacks/failure-notice.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { EntityAutocomplete, useEntitySelector } from "../../forms/index.ts";
import { SnippetIcon } from "../../kit/icons/interface-icons.tsx";
import { newSnippetCreated } from "../../sessions/snippet-analytics.ts";
import type { Section } from "./use-section.ts";

/** Picks the snippet that runs after logging in. A typed command becomes a snippet when the field is left. */
export function StartupSnippetTextField({ section }: { section: Section }) {
  const { root, change } = section;
  const dispatch = useDispatch();
  const runner = useWorkflows();
  const snippets = useEntitySelector("snippets");
  // Snippets without a display label are not offered, but takeCommand still searches the full
  // list.
  const options = useMemo(() => snippets.filter(({ displayLabel }) => displayLabel), [snippets]);
  const config = root.getMergedSshConfig();
  const own = config.current?.startup_snippet;

  async function takeCommand(script = ""): Promise<void> {
    // Blank text does not clear the setting, which is left to onRemove, and an unchanged script
    // needs no work. Trimming serves this test only; the script is kept as typed.
    if (script.trim() === "" || own?.script === script) return;
    // The match is exact, so "uptime -p" with a trailing space would become a snippet of its own.
    const existing = snippets.find((snippet) => snippet.script === script);
    if (existing) return change({ startup_snippet: existing });
    // The new snippet takes its vault settings from the record that will use it.
    const request = dispatchRequest(runner, setSnippet, new Snippet({ script, ...extractVaultConfig(root) }));
    const stored = await noticingFailure(runner, "The command was not saved", request);
    // After a failed save the setting keeps its former value, and neither the change nor the
    // analytics event happens.
    if (!stored) return;
    change({ startup_snippet: stored });
    dispatch(newSnippetCreated(stored, `Autocomplete on New ${root.nameInAnalytic} Screen`));
  }

  return (
    <EntityAutocomplete
      autocompleteFieldName="snippet"
      autocompletePlaceholder={config.startup_snippet?.displayLabel || "Startup snippet"}
      autocompleteValue={own}
      entityOptions={options}
      editableEntity={root}
      startAdornment={<SnippetIcon />}
      endAdornmentIcon={section.promo.snippet.icon}
      disabled={section.disabled}
      changeEntity={(startup_snippet) => change({ startup_snippet })}
      createNewEntity={takeCommand}
      onRemove={() => change({ startup_snippet: null })}
    />
  );
}
