import {
  mdiAccountCircleOutline,
  mdiAlertCircleOutline,
  mdiChevronRight,
  mdiCodeBraces,
  mdiConsoleLine,
  mdiCreation,
  mdiFileOutline,
  mdiFolderOutline,
  mdiFormTextboxPassword,
  mdiHistory,
  mdiLinkVariant,
  mdiReload,
  mdiReloadAlert,
} from "@mdi/js";
import { Fragment, type ReactNode } from "react";
import { createPathIcon, type Icon } from "../../kit/icons/create-icon.tsx";
import { icons as entityIcons } from "../../kit/icons/entity-icons.tsx";
import {
  type ActionName,
  type AutocompleteSuggestion,
  aliasesOf,
  type SuggestionMatch,
} from "../suggestions/suggestion.ts";
import { HighlightedText } from "./highlighted-text.tsx";

export interface RowContent {
  Icon?: Icon;
  label: ReactNode;
  /** Dimmed, after the label. */
  secondary?: string;
  description?: ReactNode;
  /** Shows the run marker. */
  executable?: boolean;
  ignoresClicks?: boolean;
}

const icon = (path: string) => createPathIcon("SuggestionIcon", path);

export const AiIcon = icon(mdiCreation);
const CommandLineIcon = icon(mdiConsoleLine);

const icons: Partial<Record<AutocompleteSuggestion["type"] | ActionName, Icon>> = {
  password: icon(mdiFormTextboxPassword),
  prompt: icon(mdiChevronRight),
  aicommand: AiIcon,
  snippet: icon(mdiCodeBraces),
  folder: icon(mdiFolderOutline),
  filepath: icon(mdiFileOutline),
  symlink: icon(mdiLinkVariant),
  subcommand: CommandLineIcon,
  option: CommandLineIcon,
  argument: CommandLineIcon,
  history: icon(mdiHistory),
  "add-identity": icon(mdiAccountCircleOutline),
  "generate-command": AiIcon,
  retry: icon(mdiReload),
  "error-retry": icon(mdiReloadAlert),
  error: icon(mdiAlertCircleOutline),
};

const actionsThatRunNothing: (ActionName | undefined)[] = ["retry", "error-retry", "error"];

export function describeSuggestion({ item, matches = [] }: SuggestionMatch): RowContent {
  const { type, name, shortDescription: secondary, description, insertValue = "", meta = {} } = item;
  const row = { Icon: icons[meta.name ?? type], label: name, secondary, description, executable: true };
  switch (type) {
    case "prompt":
      return row;
    case "action":
      return {
        ...row,
        executable: !actionsThatRunNothing.includes(meta.name),
        ignoresClicks: meta.name === "error",
      };
    case "password":
      return {
        ...row,
        Icon: meta.icon && Object.hasOwn(entityIcons, meta.icon) ? entityIcons[meta.icon]!.icon : row.Icon,
        description: (
          <dl>
            <dt>Username:</dt> <dd>{meta.username}</dd>
            <dt>Password:</dt> <dd>{"*".repeat([...insertValue].length)}</dd>
          </dl>
        ),
      };
    case "aicommand":
      return {
        ...row,
        description:
          `${description}\nRisk: ${meta.riskLevel?.toLowerCase()}  Runs: ${meta.executionCounter}`.trim(),
      };
    default: {
      const mark = (key: string, text: string) => (
        <HighlightedText
          text={text}
          ranges={matches.find((each) => each.key === key && each.value === text)?.indices}
        />
      );
      return {
        ...row,
        label: [...new Set(aliasesOf(item))].map((alias, index) => (
          <Fragment key={alias}>
            {index > 0 && ", "}
            {mark("name", alias)}
          </Fragment>
        )),
        description: description && mark("description", description),
        executable: item.executable,
      };
    }
  }
}
