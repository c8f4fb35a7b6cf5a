/*
 * Switches keyword highlighting on or off and shows a sample of its colours. The sample follows
 * the global colour scheme: its background comes from the scheme itself and its colours are looked
 * up by the scheme's name. It stays visible when highlighting is off, but faded. Pressing a group
 * sends a report and changes no setting. The button at the end leads to a portal page for
 * feedback.
 */
import { useDispatch, useSelector } from "react-redux";
import { setPath } from "#shared/state/navigation.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import {
  changeKeywordsHighlighting,
  globalColorSchemeName,
  keywordsHighlightingSelector,
} from "#shared/state/terminal-settings.ts";
import { isDarkModeSelector } from "#shared/state/ui.ts";
import { colorSchemes } from "#shared/terminal/color-schemes.ts";
import { getKeywordHighlightColors } from "#shared/terminal/keyword-highlight-colors.ts";
import {
  SettingsControls,
  SettingsSection,
  SettingsSwitch,
  SettingsText,
} from "../../base/settings/settings-layout.tsx";
import { Button } from "../../kit/buttons/button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { useReport } from "../../sign-in/use-report.ts";
import { PORTAL_PATH } from "../portal/portal-pages.ts";

/**
 * The square before each group is painted with `currentColor`, so the one inline `color` set on an
 * item colours both its text and its square. `off` fades the whole sample, background included.
 */
const useStyles = defineStyles()({
  groups: {
    display: "grid",
    gridTemplateColumns: "repeat(auto-fill, minmax(170px, 1fr))",
    gap: "12px 20px",
    margin: 0,
    padding: "16px 20px",
    border: "1px solid var(--border-light)",
    borderRadius: "var(--corner-radius-medium)",
    fontSize: 14,
    fontWeight: 500,
    transition: "opacity 0.2s",
  },
  off: { opacity: 0.4 },
  group: {
    display: "flex",
    alignItems: "center",
    gap: 10,
    "&::before": { content: '""', width: 14, height: 14, borderRadius: 4, background: "currentColor" },
  },
});

/** Shows each group of keywords as it looks on the terminal's background. */
export function KeywordsSection() {
  const { classes, cx } = useStyles();
  const dispatch = useDispatch();
  const report = useReport();
  const isOn = useSelector(keywordsHighlightingSelector);
  const schemeName = useSelector(globalColorSchemeName);
  // The scheme is resolved inside the selector because it depends on dark mode as well as on the
  // name. A switch between light and dark thus redraws the sample even though `schemeName` stays
  // the same.
  const scheme = useSelector((state: RootState) =>
    colorSchemes.get(schemeName, null, isDarkModeSelector(state)),
  );
  return (
    <SettingsSection>
      <SettingsSwitch
        isTitle
        label="Keyword highlighting"
        checked={isOn}
        onChange={(isEnabled) => {
          // The store is updated first. The report has a separate event for each direction instead
          // of a value.
          dispatch(changeKeywordsHighlighting(isEnabled));
          report(isEnabled ? "keywordHighlightingEnabled" : "keywordHighlightingDisabled");
        }}
      />
      <ul className={cx(classes.groups, !isOn && classes.off)} style={{ background: scheme.backgroundColor }}>
        {[...getKeywordHighlightColors(schemeName)].map(([group, color]) => (
          // biome-ignore lint/a11y/useKeyWithClickEvents: a press is only counted and does nothing
          <li
            key={group}
            className={classes.group}
            style={{ color }}
            onClick={() => report("keywordHighlightingGroupPressed", { group })}
          >
            {group}
          </li>
        ))}
      </ul>
      <SettingsText>Would you like to add custom rules to highlight output in the terminal?</SettingsText>
      <SettingsControls>
        <Button
          color="accent"
          onClick={() => {
            // Sent before the navigation, which replaces the settings path with the portal's and
            // may take this section off the screen.
            report("keywordHighlightingFeedbackPressed");
            dispatch(setPath(`${PORTAL_PATH}keywords highlighting`));
          }}
        >
          Let us know
        </Button>
      </SettingsControls>
    </SettingsSection>
  );
}
