/*
 * Renders the section for terminal themes: cards, the form field, the form for choosing and the
 * table. Content holds one chosen scheme name and hands it to the field, the form and the table,
 * so a choice made in the form or the table shows up in the others. The cards don't follow that
 * choice, as they are built once from the first two entries of terminalSchemes.
 */
import { useState } from "react";
import { SelectColorThemeForm } from "../../../terminal/themes/select-color-theme-form.tsx";
import { ThemeField } from "../../../terminal/themes/theme-field.tsx";
import { ThemeItem } from "../../../terminal/themes/theme-item.tsx";
import { ThemeTable } from "../../../terminal/themes/theme-table.tsx";
import { mapSchemeToThemeData, TerminalThemeColorsProvider, useSidePanelColors } from "../../index.ts";
import { Examples, type SectionContent, Stage } from "../section.tsx";
import { terminalSchemes } from "../terminal-schemes.ts";

/**
 * The order of terminalSchemes matters: the first entry is used as the dark one, the second as the
 * light one. The cast promises that both exist without checking it, so a shorter list would fail
 * only at run time.
 */
const [dark, light] = terminalSchemes as [(typeof terminalSchemes)[number], (typeof terminalSchemes)[number]];
/**
 * Being passed straight to map, mapSchemeToThemeData also receives the index and the array, which
 * matters if it ever gains optional parameters. The cast restores the pair that map turns into a
 * plain array.
 */
const [darkTheme, lightTheme] = [dark, light].map(mapSchemeToThemeData) as [
  ReturnType<typeof mapSchemeToThemeData>,
  ReturnType<typeof mapSchemeToThemeData>,
];

/** Cards as the panel beside a terminal has them. */
function OnTerminal({ scheme }: { scheme: typeof dark }) {
  // The hook runs in this component because Content mounts it under TerminalThemeColorsProvider,
  // so the call is made below the provider for its scheme. The background and text colours come
  // from the scheme prop instead.
  return (
    <div
      className={useSidePanelColors()}
      style={{ width: 240, padding: 10, background: scheme.backgroundColor }}
    >
      <ThemeItem theme={darkTheme} themeTextColor={scheme.foregroundColor} showCountOfUses />
      <ThemeItem
        theme={lightTheme}
        themeTextColor={scheme.foregroundColor}
        showCountOfUses
        usage={34561}
        isActive
      />
    </div>
  );
}

function Content() {
  // Null means that no scheme is set: removing it in the first field writes null, and the form and
  // the table then receive null too. The second field has a constant value and stays as it is.
  const [scheme, setScheme] = useState<string | null>("nord dark");
  return (
    <>
      <Examples title="Cards: as they are, selected, highlighted, dashed, disabled">
        <ThemeItem theme={darkTheme} onClick={() => {}} showCountOfUses />
        <ThemeItem theme={lightTheme} onClick={() => {}} showCountOfUses usage={34561} isActive />
        <ThemeItem theme={lightTheme} onClick={() => {}} showCountOfUses usage="new" isHighLighted />
        <ThemeItem theme={darkTheme} onClick={() => {}} isDashed />
        <ThemeItem theme={darkTheme} disabled />
      </Examples>
      <Examples title="On terminals">
        {terminalSchemes.map((each) => (
          <TerminalThemeColorsProvider key={each.name} colorScheme={each}>
            <OnTerminal scheme={each} />
          </TerminalThemeColorsProvider>
        ))}
      </Examples>
      <Examples title="The field of a form, with a scheme of its own and with an inherited one">
        <div style={{ width: 260 }}>
          <ThemeField value={scheme} source="me" onOpen={() => {}} onRemove={() => setScheme(null)} />
        </div>
        <div style={{ width: 260 }}>
          <ThemeField value="dracula" source="parent" onOpen={() => {}} onRemove={() => {}} />
        </div>
      </Examples>
      <Examples title="The form that it opens">
        <Stage width={320} height={420}>
          <SelectColorThemeForm scheme={scheme} onSubmit={setScheme} onClose={() => {}} />
        </Stage>
      </Examples>
      <ThemeTable title="Terminal theme" selectedScheme={scheme} onChangeScheme={setScheme} />
    </>
  );
}

export const themes: SectionContent = { id: "themes", title: "Terminal themes", Content };
