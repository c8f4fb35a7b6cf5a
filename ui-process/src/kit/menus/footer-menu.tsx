import { defineStyles } from "../define-styles.ts";
import { MenuItem, MenuSeparator } from "./menu-item.tsx";
import { getMenuItemId, type MenuItemRecord } from "./menu-item-record.ts";

const useStyles = defineStyles()({
  footer: { display: "flex", flexDirection: "column" },
  content: { display: "flex", alignItems: "center", gap: 10 },
});

/** The items below a menu's rows, which do not close the menu. */
export function FooterMenu({ items, className }: { items: MenuItemRecord[]; className?: string }) {
  const { classes, cx } = useStyles();
  if (items.length === 0) return null;
  return (
    <ul role="presentation" className={cx(classes.footer, className)}>
      <MenuSeparator />
      {items.map((item, position) => (
        <MenuItem
          key={getMenuItemId(item, position)}
          icon={item.icon}
          disabled={item.disabled}
          onClick={item.handler}
        >
          <span className={classes.content}>
            {item.name}
            {item.endAdornment}
          </span>
        </MenuItem>
      ))}
    </ul>
  );
}
