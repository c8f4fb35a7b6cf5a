import type { ColorSchemeRecord } from "#shared/terminal/built-in-color-schemes.ts";
import { defineStyles } from "../../kit/index.ts";
import type { TerminalMediator } from "../../sessions/terminal-mediator.ts";
import { TerminalSearch } from "../../terminal/search/terminal-search.tsx";
import { AutocompleteStateControl } from "./autocomplete-state-control.tsx";

const useStyles = defineStyles()({
  tools: { display: "flex", flexDirection: "column", gap: 10, padding: "0 10px 10px", overflowY: "auto" },
});

/** The search of the terminal, and the switches of what assists the user in it. */
export function ProductivityPanel({
  mediator,
  colorScheme,
}: {
  mediator: TerminalMediator;
  colorScheme: ColorSchemeRecord;
}) {
  return (
    <div className={useStyles().classes.tools}>
      <TerminalSearch colorScheme={colorScheme} />
      <AutocompleteStateControl terminalId={mediator.id} focusTerminal={() => mediator.terminalApi.focus()} />
    </div>
  );
}
