/*
 * Renders the section for menus, tooltips and popovers, partly fixed open and partly reacting to
 * clicks. The open menus hold a constant open prop and hang from an invisible element placed in
 * their own stage, while the live ones keep their anchor and open state in hooks. One builder,
 * menuItems, supplies the entries for both kinds and reports a choice through the callback it is
 * given. The terminal samples repeat a menu and a tooltip for each entry of terminalSchemes.
 */
import { useState } from "react";
import {
  Button,
  ContextMenu,
  defineStyles,
  FooterMenu,
  IconButton,
  KeyExportIcon,
  Menu,
  MenuItem,
  type MenuItemRecord,
  MenuItemWithInfo,
  MenuSeparator,
  MoreIcon,
  PencilIcon,
  PlusIcon,
  Popover,
  Tooltip,
  TrashIcon,
  Typography,
  themeColors,
  useContextMenu,
  useThemeColors,
} from "../../index.ts";
import { Examples, Forced, longText, type SectionContent, Stage } from "../section.tsx";
import { terminalSchemes } from "../terminal-schemes.ts";

/**
 * These records hold a name and nothing else. Under "Move to Vault" they are mapped to entries
 * with handlers, whereas the disabled "Not now" takes them as they are, without handlers.
 */
const vaults = ["Personal", "Team", "Customers"].map((name) => ({ name }));

/**
 * The final map adds a handler that reports the entry's own name, except that an entry with nested
 * items gets undefined. So "Edit" calls choose("Edit"), and "Team" under "Move to Vault" calls
 * choose("Team") without the parent's name. The item is spread after the default, so a handler
 * written on an entry would win. The cast on the footer entry is needed because an array that map
 * is called on has no contextual type, and "footer" would widen to string.
 */
const menuItems = (choose: (name: string) => void): MenuItemRecord[] =>
  [
    { name: "Connect", icon: <KeyExportIcon />, endAdornment: "⏎" },
    { name: "Edit", icon: <PencilIcon />, endAdornment: "E" },
    { name: "Move to Vault", items: vaults.map(({ name }) => ({ name, handler: () => choose(name) })) },
    { name: "Share", info: "Only records of a team vault can be shared." },
    { name: "Not now", disabled: true, items: vaults },
    { name: "Hidden", visible: false },
    { name: "Remove", icon: <TrashIcon /> },
    { name: "Create a vault", type: "footer", icon: <PlusIcon /> } as MenuItemRecord,
  ].map((item) => ({ handler: item.items ? undefined : () => choose(item.name), ...item }));

/**
 * TerminalMenu joins this class with the terminal colours of a scheme. It maps the custom
 * properties for the menu's background, hover, text and icons to themeColors entries, so a scheme
 * needs no menu colours of its own.
 */
const useTerminalMenu = defineStyles()({
  colors: {
    "--menu-bg-color": themeColors.backgroundColor,
    "--menu-item-hover-color": themeColors.uiColorA20,
    "--menu-item-text-color": themeColors.foregroundColor,
    "--menu-item-svg-color": themeColors.uiColor,
    "--menu-item-svg-hover-color": themeColors.foregroundColor,
  },
});

function TerminalMenu({ scheme }: { scheme: (typeof terminalSchemes)[number] }) {
  const { classes, cx } = useTerminalMenu();
  // The setter serves as a callback ref. On the first render the anchor is null; React then passes
  // in the mounted div, and the state change renders again with a real element for the menu to
  // hang from. A plain ref would not cause that second render.
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  // The menu has no onClose, so nothing here can shut it. useThemeColors is a hook called inside
  // the props, which is fine only as long as it runs on every render; it must not move behind a
  // condition.
  return (
    <Stage width={250} height={150}>
      <div ref={setAnchor} style={{ position: "absolute", top: 10, left: 15 }} />
      <ContextMenu
        open
        disablePortal
        disableRestoreFocus
        anchorEl={anchor}
        themedMenuColors={cx(useThemeColors(scheme).terminalColors, classes.colors)}
        menuItems={[
          { name: scheme.name, icon: <PencilIcon /> },
          { name: "Run in all terminals", icon: <KeyExportIcon /> },
        ]}
      />
    </Stage>
  );
}

/** Shows a menu permanently open inside the page. */
function OpenMenu({ dark }: { dark?: boolean }) {
  // Held in state for the same reason as in TerminalMenu: the menu needs another render once the
  // div exists.
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  // Choices are dropped by the empty callback. The dark flag goes straight to the menu and also
  // picks the header text, so the two copies can be told apart.
  return (
    <Stage width={250} height={390}>
      <div ref={setAnchor} style={{ position: "absolute", top: 10, left: 15 }} />
      <ContextMenu
        open
        disablePortal
        dark={dark}
        disableRestoreFocus
        anchorEl={anchor}
        menuItems={menuItems(() => {})}
        header={
          <Typography variant="body2" color="secondary" style={{ padding: "8px 10px" }}>
            {dark ? "Always dark" : "With a header"}
          </Typography>
        }
      />
    </Stage>
  );
}

function LiveMenu() {
  // The ref is both attached to the button and read as the anchor during render. It is still null
  // in the first render, but the render that opens the menu comes after mounting and finds the
  // button there.
  const { triggerRef, isOpened, openMenu, closeMenu } = useContextMenu();
  // The setter is passed directly to menuItems as its callback, so picking "Team" in the submenu
  // renders "Chosen: Team".
  const [lastChoice, choose] = useState("nothing yet");
  return (
    <>
      <IconButton ref={triggerRef} aria-label="More" onClick={openMenu}>
        <MoreIcon />
      </IconButton>
      <ContextMenu
        autoClose
        open={isOpened}
        onClose={closeMenu}
        anchorEl={triggerRef.current}
        menuItems={menuItems(choose)}
      />
      <Typography>Chosen: {lastChoice}</Typography>
    </>
  );
}

/**
 * Placement is taken out of the props because it is also printed as the label. The remaining props
 * are spread last, so a title passed in replaces "Opens in the browser", while the side margins of
 * 150 leave room for tooltips that open left or right.
 */
function OpenTooltip({ placement, ...props }: Partial<React.ComponentProps<typeof Tooltip>>) {
  return (
    <Tooltip open arrow title="Opens in the browser" placement={placement} {...props}>
      <span style={{ margin: "0 150px", padding: 5 }}>{placement}</span>
    </Tooltip>
  );
}

function LivePopover() {
  // One value answers two questions: the clicked button is the anchor, and its presence means
  // open. Closing sets null, which clears both together, so the popover can't be open without an
  // anchor.
  const [opener, setOpener] = useState<HTMLElement | null>(null);
  return (
    <>
      <Button onClick={({ currentTarget }) => setOpener(currentTarget)}>Open a popover</Button>
      <Popover open={Boolean(opener)} anchorEl={opener} onClose={() => setOpener(null)} aria-label="Example">
        <Typography>Any content can hang here.</Typography>
      </Popover>
    </>
  );
}

export const menus: SectionContent = {
  id: "menus",
  title: "Menus, tooltips and popovers",
  // The loose items sit in a div with the menu role because no Menu surrounds them there. In the
  // live Menu the item itself calls the closeMenu it receives from the render function. The
  // tooltip grid has a row gap of 70 and outer margins of 60, as tooltips standing open above and
  // below their labels would otherwise cover the neighbours.
  Content: () => (
    <>
      <Examples title="Standing open">
        <OpenMenu />
        <OpenMenu dark />
        <div role="menu" style={{ width: 250 }}>
          <MenuItem icon={<PencilIcon />}>At rest</MenuItem>
          <Forced state="hover">
            <MenuItem icon={<PencilIcon />} endAdornment="⌘E">
              Hovered
            </MenuItem>
          </Forced>
          <Forced state="focus">
            <MenuItem icon={<PencilIcon />}>Focused</MenuItem>
          </Forced>
          <MenuItem selected>Selected</MenuItem>
          <MenuSeparator />
          <MenuItem disabled icon={<PencilIcon />}>
            Disabled
          </MenuItem>
          <MenuItem>{longText}</MenuItem>
          <MenuItemWithInfo name="Explained" info="By a mark" />
          <FooterMenu items={[{ name: "Below the items", icon: <PlusIcon /> }]} />
        </div>
      </Examples>
      <Examples title="In the colours of a terminal">
        {terminalSchemes.map((scheme) => (
          <TerminalMenu key={scheme.name} scheme={scheme} />
        ))}
      </Examples>
      <Examples title="Alive">
        <LiveMenu />
        <Menu toggler={<Button>Menu of a button</Button>} position="right">
          {({ closeMenu }) => <MenuItem onClick={closeMenu}>Close</MenuItem>}
        </Menu>
        <LivePopover />
      </Examples>
      <Examples title="Tooltips">
        <div style={{ display: "grid", gap: "70px 0", gridTemplateColumns: "1fr 1fr", margin: "60px 0" }}>
          {(["top", "bottom", "left", "right"] as const).map((placement) => (
            <OpenTooltip key={placement} placement={placement} />
          ))}
          <OpenTooltip placement="bottom" dark title="Always dark" />
          <OpenTooltip placement="bottom" title={longText} />
          {terminalSchemes.map((scheme) => (
            <OpenTooltip key={scheme.name} placement="bottom" colorScheme={scheme} title={scheme.name} />
          ))}
        </div>
      </Examples>
    </>
  ),
};
