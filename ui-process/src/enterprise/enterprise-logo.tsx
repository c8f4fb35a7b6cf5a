/*
 * Shows the organization's icon or, without one, the first letter of its name on a coloured tile
 * of the same size.
 */
import { useSelector } from "react-redux";
import { enterpriseIconSelector, enterpriseNameSelector } from "#shared/state/enterprise-plan.ts";
import { defineStyles } from "../kit/index.ts";

const useStyles = defineStyles()({
  logo: { width: 64, height: 64, borderRadius: "var(--corner-radius-large)", objectFit: "contain" },
  letter: {
    display: "grid",
    placeItems: "center",
    background: "var(--button-accent)",
    color: "var(--white)",
    fontSize: 30,
    fontWeight: 700,
  },
});

export function EnterpriseLogo() {
  const { classes, cx } = useStyles();
  const source = useSelector(enterpriseIconSelector);
  // Destructuring a string takes its first whole code point, so a character outside the basic
  // plane is not split. An empty name leaves the tile blank.
  const [initial = ""] = useSelector(enterpriseNameSelector);
  if (source) return <img src={source} alt="Logo" className={classes.logo} />;
  return (
    <span aria-hidden className={cx(classes.logo, classes.letter)}>
      {initial.toUpperCase()}
    </span>
  );
}
