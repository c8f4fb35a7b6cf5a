/*
 * Shows the title line of a protocol card, with an editable port and a menu for grouping or
 * removing the protocol. The box holds the record's own port, and the port in effect appears as
 * its placeholder. Edits go through the section, while removal sets the whole config to null
 * through the form, which makes the card disappear.
 */
import { Host } from "#shared/records/host.ts";
import { isValidPort } from "../../forms/index.ts";
import {
  ContextMenu,
  defineStyles,
  FormInputField,
  IconButton,
  type MenuItemRecord,
  MoreIcon,
  TrashIcon,
  Typography,
  useContextMenu,
} from "../../kit/index.ts";
import { NewGroupIcon } from "../forms/form-icons.ts";
import { protocolTitles } from "./protocols.ts";
import type { Section } from "./use-section.ts";

/**
 * The second type argument names the menu class, so that the header's hover rule can refer to it.
 * The button is hidden by opacity alone: it keeps its space and can still be reached by keyboard,
 * and it stays visible while its menu is open.
 */
const useStyles = defineStyles<void, "menu">()((_theme, _parameters, classes) => ({
  header: {
    display: "flex",
    alignItems: "center",
    gap: 8,
    whiteSpace: "nowrap",
    [`&:hover .${classes.menu}`]: { opacity: 1 },
  },
  port: { flexShrink: 0, width: 72 },
  portWithIcon: { width: 94 },
  // It stands after the port, but Tab reaches it first, and leads from the port straight to the user name.
  menu: {
    order: 1,
    marginLeft: "auto",
    opacity: 0,
    transition: "opacity 0.1s",
    "&:focus-visible, &[aria-expanded=true]": { opacity: 1 },
  },
}));

/** "SSH on 22 port", and the menu of the protocol. */
export function SectionHeader({ section }: { section: Section }) {
  const { classes, cx } = useStyles();
  const { protocol, root, config, disabled, promo } = section;
  const title = protocolTitles[protocol];
  const menu = useContextMenu();
  // Grouping is offered only for a host that is not in a group yet; removal is offered for groups
  // too.
  const menuItems: MenuItemRecord[] = [
    {
      name: "Create Group",
      icon: <NewGroupIcon />,
      visible: root instanceof Host && !root.group,
      // A card is drawn only for a protocol that the record has a config for, and the assertion
      // relies on that.
      handler: () => section.onCreateGroup?.({ config: config.current! }),
    },
    {
      name: "Remove Protocol",
      icon: <TrashIcon />,
      // Null drops every setting of the protocol, so adding it again later starts from an empty
      // config.
      handler: () => section.form.updateFieldValues([{ fieldName: `${protocol}_config`, fieldValue: null }]),
    },
  ];
  return (
    <div className={classes.header}>
      <Typography component="h3" bold color="primary">
        {title} on
      </Typography>
      {!disabled && (
        <IconButton
          ref={menu.triggerRef}
          size="small"
          className={classes.menu}
          aria-label={`${title} options`}
          aria-haspopup="menu"
          aria-expanded={menu.isOpened}
          onClick={menu.openMenu}
        >
          <MoreIcon />
        </IconButton>
      )}
      <div className={cx(classes.port, Boolean(promo.port.icon) && classes.portWithIcon)}>
        <FormInputField
          name="port"
          value={config.current?.port ?? ""}
          placeholder={String(config.port)}
          disabled={disabled}
          InputProps={{ endAdornment: promo.port.icon }}
          slotProps={{ htmlInput: { "aria-label": `${title} port`, inputMode: "numeric" } }}
          onChange={({ target: { value } }) => {
            // Input that is not a valid port is ignored, and the box keeps its former text. "2222"
            // is stored as 2222; an empty box gives Number("") = 0 and so null, which lets the
            // placeholder show the port in effect again.
            if (value === "" || isValidPort(value)) section.change({ port: Number(value) || null });
          }}
        />
      </div>
      <Typography bold color="primary">
        port
      </Typography>
      <ContextMenu
        autoClose
        open={menu.isOpened}
        anchorEl={menu.triggerRef.current}
        anchorOrigin={{ vertical: "bottom", horizontal: "right" }}
        transformOrigin={{ vertical: "top", horizontal: "right" }}
        menuItems={menuItems}
        onClose={menu.closeMenu}
      />
    </div>
  );
}
