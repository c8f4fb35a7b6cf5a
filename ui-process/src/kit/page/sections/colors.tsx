/*
 * Shows how the kit's colours adapt to terminal schemes. For each scheme a provider puts the
 * derived colours into context, and the surfaces below it turn them into class names and draw a
 * swatch for each token. A side panel with a coloured scrollbar stands on the scheme's own
 * background. A last block holds components that depend on the route or on the entity around them.
 */
import { useRef } from "react";
import { useSelector } from "react-redux";
import { isDarkModeSelector } from "#shared/state/ui.ts";
import {
  adaptiveTerminalColorsClasses,
  adaptiveTerminalColorsTokens,
  BlockingCover,
  cx,
  InsideEntityProvider,
  isLightColor,
  mapSchemeToThemeData,
  Route,
  StyleProvider,
  sidePanelTokens,
  TerminalRoute,
  TerminalThemeColorsProvider,
  type ThemeColorsState,
  Typography,
  useColoredScrollbar,
  useMaybeInsideEntity,
  useSidePanelColors,
  useTerminalThemeColorsContext,
} from "../../index.ts";
import { Examples, type SectionContent } from "../section.tsx";
import { terminalSchemes } from "../terminal-schemes.ts";

const tokens = adaptiveTerminalColorsTokens;
const surfaces: ThemeColorsState[] = ["root", "terminal", "vaultTab", "connectionFlow"];

/**
 * Takes a map from token name to an object with a value and paints one square per entry. The name
 * is both the key and the tooltip, which is how a single square can be identified.
 */
const Swatches = ({ colors }: { colors: Record<string, { value: string }> }) => (
  <div style={{ display: "flex", flexWrap: "wrap", gap: 4 }}>
    {Object.entries(colors).map(([name, { value }]) => (
      <span key={name} title={name} style={{ width: 18, height: 18, borderRadius: 5, background: value }} />
    ))}
  </div>
);

/** The tab strip over one of its surfaces. */
function Surface({ state, scheme }: { state: ThemeColorsState; scheme: (typeof terminalSchemes)[number] }) {
  // Reads the context of the nearest TerminalThemeColorsProvider, so a Surface has to be rendered
  // below the provider of the same scheme that it gets as a prop.
  const { terminalColors, isLightBackground } = useTerminalThemeColorsContext();
  // Either source is enough to count as dark: the flag in the store or the class on the body. The
  // body class is read during render, so changing it alone does not cause a new render.
  const isDark = useSelector(isDarkModeSelector) || document.body.classList.contains("vellmar-dark-theme");
  // Only the terminal surface follows the scheme's background; the other three follow the theme of
  // the program. With a light scheme in the dark theme, "terminal" gets the light class while
  // "root", "vaultTab" and "connectionFlow" do not.
  const isLight = state === "terminal" ? isLightBackground : !isDark;
  const { root, light } = adaptiveTerminalColorsClasses;
  return (
    <div
      className={cx(root, terminalColors, adaptiveTerminalColorsClasses[state], isLight && light)}
      style={{
        padding: 10,
        borderRadius: 10,
        background: state === "terminal" ? scheme.backgroundColor : "var(--surface-base)",
      }}
    >
      <Typography variant="body2" style={{ color: tokens.tabButtonIconHover.value }}>
        {state}
      </Typography>
      <Swatches colors={tokens} />
    </div>
  );
}

function SidePanel({ scheme }: { scheme: (typeof terminalSchemes)[number] }) {
  // The same ref goes to the hook and to the scrolling element, and the class that the hook
  // returns must sit on that element too. The fixed height with overflowY lets a scrollbar appear.
  const list = useRef<HTMLDivElement>(null);
  const { className } = useColoredScrollbar(list, { colorScheme: scheme });
  return (
    <div className={useSidePanelColors()}>
      <div ref={list} className={className} style={{ height: 70, overflowY: "auto" }}>
        {["deploy", "restart nginx", "tail the log", "free disk space"].map((name) => (
          <Typography key={name} style={{ padding: 4, color: sidePanelTokens.listItemColor.value }}>
            {name}
          </Typography>
        ))}
      </div>
      <Swatches colors={sidePanelTokens} />
    </div>
  );
}

/**
 * A component of its own, because a hook sees only providers above the component that calls it.
 * Called directly in Content, it would miss the "a host" value set there.
 */
const EntityName = () => <Typography>Inside: {useMaybeInsideEntity<string>()}</Typography>;

export const colors: SectionContent = {
  id: "colors",
  title: "Colours over terminals",
  // The caption under each scheme stands outside the provider and works from the scheme object
  // itself, so it does not depend on the context.
  Content: () => (
    <>
      {terminalSchemes.map((scheme) => (
        <Examples key={scheme.name} title={scheme.name} top>
          <TerminalThemeColorsProvider colorScheme={scheme}>
            {surfaces.map((state) => (
              <div key={state} style={{ width: 200 }}>
                <Surface state={state} scheme={scheme} />
              </div>
            ))}
            <div style={{ width: 200, padding: 10, borderRadius: 10, background: scheme.backgroundColor }}>
              <SidePanel scheme={scheme} />
            </div>
          </TerminalThemeColorsProvider>
          <Typography variant="body2">
            {mapSchemeToThemeData(scheme).schemeName},{" "}
            {isLightColor(scheme.backgroundColor) ? "light" : "dark"}
          </Typography>
        </Examples>
      ))}
      <Examples title="What knows the window">
        <StyleProvider>
          <InsideEntityProvider value="a host">
            <EntityName />
          </InsideEntityProvider>
        </StyleProvider>
        <Route path={["/hosts", "/keychain"]}>
          <Typography>Shown on Hosts</Typography>
        </Route>
        <TerminalRoute path="/tabs/terminals/1">Not shown</TerminalRoute>
        <BlockingCover />
      </Examples>
    </>
  ),
};
