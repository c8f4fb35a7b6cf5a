import type { GeneratedCommand } from "#shared/cloud/shell-assist.ts";
import type { ActionName, AutocompleteSuggestion, SuggestionMatch } from "./suggestion.ts";

const action = (
  name: ActionName,
  label: string,
  rest?: Partial<AutocompleteSuggestion>,
): SuggestionMatch => ({
  item: { type: "action", name: label, meta: { name }, ...rest },
});

/** Heads the list on an empty line. Choosing it gives the line back. */
export const emptyLineHeader: SuggestionMatch = {
  item: {
    type: "prompt",
    name: "Frequent commands",
    description: "Choose a command below, or begin to type.",
  },
};

export const activationOffer = action("activate", "activate autocomplete for this session", {
  description: "Sets up this shell for suggestions. Escape turns autocomplete off.",
});

export const addIdentityOffer = action("add-identity", "Add identity", {
  description: "Save a password in your keychain to have it offered here.",
});

export const generationOffer = action("generate-command", "Generate a command", {
  shortDescription: "with AI",
  description: "Sends this line to a language model, which writes a command for it.",
});

/** The command that runs is the one that the row shows, so characters that would act as keys are taken out. */
export function generatedRows(answer: GeneratedCommand): SuggestionMatch[] {
  const command = answer.result.replace(/\r\n?/g, "\n").replace(/[^\P{Cc}\n\t]/gu, "");
  const item: AutocompleteSuggestion = {
    type: "aicommand",
    name: command,
    // The row itself has room for one line.
    description: command.includes("\n") ? `${command}\n${answer.description}` : answer.description,
    insertionMode: "replace",
    executable: true,
    meta: { id: answer.id, riskLevel: answer.risk_level, executionCounter: answer.execution_counter },
  };
  return [{ item }, action("retry", "Generate another", { description: "Asks the model once more." })];
}

export const generationFailureRows = (message: string): SuggestionMatch[] => [
  action("error", message, { description: message }),
  action("error-retry", "Try again"),
];
