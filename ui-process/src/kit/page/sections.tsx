/*
 * Gathers the sections of the kit page into one ordered list and renders either the one whose id
 * is asked for or the whole list in a scrolling column. The id serves both as the filter value and
 * as the React key, so two sections must not share one.
 */
import { Section, type SectionContent } from "./section.tsx";
import { buttons, moreButtons } from "./sections/buttons.tsx";
import { colors } from "./sections/colors.tsx";
import { dialogFrames, dialogs } from "./sections/dialogs.tsx";
import { fields, forms, selects } from "./sections/fields.tsx";
import { icons } from "./sections/icons.tsx";
import { emptyScreens, lists } from "./sections/lists.tsx";
import { menus } from "./sections/menus.tsx";
import { panels } from "./sections/panels.tsx";
import { selectors } from "./sections/selectors.tsx";
import { text } from "./sections/text.tsx";
import { themes } from "./sections/themes.tsx";
import { windowParts } from "./sections/window.tsx";

export const sections: SectionContent[] = [
  text,
  buttons,
  moreButtons,
  fields,
  selects,
  forms,
  selectors,
  menus,
  lists,
  emptyScreens,
  panels,
  dialogs,
  dialogFrames,
  windowParts,
  icons,
  colors,
  themes,
];

/** One section, or every one below the other. */
export function Sections({ only }: { only: string | null }) {
  // Null and an empty string both show the whole list, while an id that matches no section leaves
  // the main element empty.
  const shown = only ? sections.filter(({ id }) => id === only) : sections;
  return (
    <main style={{ height: "100%", overflowY: "auto", background: "var(--main-bg)" }}>
      {shown.map((section) => (
        <Section key={section.id} {...section} />
      ))}
    </main>
  );
}
