import { useDispatch, useSelector } from "react-redux";
import { increaseThemeUsageNumber, themeUsagesSelector } from "#shared/state/theme-usages.ts";
import { colorSchemes } from "#shared/terminal/color-schemes.ts";
import { mapSchemeToThemeData } from "../../kit/colors/theme-data.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import { Typography } from "../../kit/text/typography.tsx";
import { ThemeItem } from "./theme-item.tsx";
import { ThemeSuggest } from "./theme-suggest.tsx";

const themes = Object.values(colorSchemes.getAllSchemeObjects()).map(mapSchemeToThemeData);

const useStyles = defineStyles()({
  table: { display: "flex", flexDirection: "column", gap: 10 },
  grid: { display: "grid", gridTemplateColumns: "repeat(auto-fill, minmax(200px, 1fr))", gap: 6 },
  compact: { gridTemplateColumns: "minmax(0, 1fr)", gap: 2 },
});

interface ThemeTableProps {
  /** Gets the key of the clicked scheme, also when it is the selected one. */
  onChangeScheme: (schemeName: string) => void;
  selectedScheme?: string | null;
  isCompact?: boolean;
  title?: string;
  source?: string;
}

/** All schemes to choose from. */
export function ThemeTable({
  onChangeScheme,
  selectedScheme,
  isCompact = false,
  title,
  source,
}: ThemeTableProps) {
  const { classes, cx } = useStyles();
  const dispatch = useDispatch();
  const usages = useSelector(themeUsagesSelector);
  const choose = (schemeName: string) => {
    if (schemeName !== selectedScheme) dispatch(increaseThemeUsageNumber(schemeName));
    onChangeScheme(schemeName);
  };
  return (
    <div className={classes.table}>
      {title && <Typography bolder>{title}</Typography>}
      <div
        role="listbox"
        aria-label={title ?? "Color schemes"}
        className={cx(classes.grid, isCompact && classes.compact)}
      >
        {themes.map((theme) => (
          <ThemeItem
            key={theme.schemeName}
            theme={theme}
            isActive={theme.schemeName === selectedScheme}
            showCountOfUses
            usage={usages[theme.schemeName]}
            onClick={() => choose(theme.schemeName)}
          />
        ))}
        <ThemeSuggest source={source} />
      </div>
    </div>
  );
}
