/*
 * Lists the passkey types in a hardware and a software section, marking the selected and the
 * default one. The lists come from the full set of types, and the available ones only decide which
 * entries can be clicked, so users still see what they cannot choose. The menu keeps no selection:
 * a click closes it and passes the type to the caller, whose props then move the check mark.
 */
import {
  allPasskeyTypesWithMeta,
  type PasskeyTypeMeta,
  type PasskeyTypeName,
} from "#shared/records/passkey-types.ts";
import {
  CheckIcon,
  defineStyles,
  Menu,
  MenuItem,
  type MenuProps,
  MenuSeparator,
  WarningIcon,
} from "../../kit/index.ts";
import { KeyloomBadge } from "./keyloom-badge.tsx";

interface PasskeysTypesMenuProps extends Omit<MenuProps, "children"> {
  availablePasskeysTypes: "all" | readonly PasskeyTypeMeta[];
  defaultKeyloomPasskeyType: PasskeyTypeName;
  /**
   * Compared with the type names as they are, so null or an unknown name leaves each entry
   * unchecked.
   */
  selectedPasskeyType: string | null;
  setSelectedPasskeyType: (type: PasskeyTypeName) => void;
  disabled?: boolean;
}

/**
 * Why a type is unavailable. A disabled type without an entry here shows its OpenSSH version as
 * usual.
 */
const mapDisabledPasskeyDescription: Partial<Record<PasskeyTypeName, string>> = {
  "ECDSA-SK": "Not all of your devices support biometrics",
};

/**
 * The release date is only transparent until its item is hovered, so it keeps its space and the
 * line does not shift.
 */
const useStyles = defineStyles<void, "date">()((_theme, _parameters, classes) => ({
  menu: { minWidth: 285 },
  header: { padding: "5px 10px", color: "var(--text-secondary)", fontSize: 12, lineHeight: "16px" },
  item: {
    height: 50,
    "&.Mui-disabled, &.Mui-disabled svg": { color: "var(--text-secondary)" },
    [`&:hover .${classes.date}`]: { opacity: 1 },
  },
  line: { display: "flex", alignItems: "center", gap: 6 },
  detail: { gap: 4, color: "var(--text-secondary)", fontSize: 12, lineHeight: "16px" },
  date: { opacity: 0, transition: "opacity 0.1s" },
}));

const isPasskeyTypeDisabled = (type: PasskeyTypeName, available: readonly PasskeyTypeMeta[]) =>
  !available.some((each) => each.type === type);

/**
 * The remaining props go to the kit's Menu, but `className` is set after them, so a caller's own
 * class would be replaced.
 */
export function PasskeysTypesMenu(props: PasskeysTypesMenuProps) {
  const {
    availablePasskeysTypes,
    defaultKeyloomPasskeyType,
    selectedPasskeyType,
    setSelectedPasskeyType,
    disabled = false,
    ...menuProps
  } = props;
  const { classes } = useStyles();
  const available = availablePasskeysTypes === "all" ? allPasskeyTypesWithMeta : availablePasskeysTypes;
  // Only "ECDSA-SK" counts as hardware. Any type added to the shared list lands under Software
  // unless this test changes too.
  const itemsOf = (isHardware: boolean, closeMenu: () => void) =>
    allPasskeyTypesWithMeta
      .filter(({ type }) => (type === "ECDSA-SK") === isHardware)
      .map((meta) => (
        <PasskeysTypesMenuItem
          key={meta.type}
          {...meta}
          isDefault={meta.type === defaultKeyloomPasskeyType}
          checked={meta.type === selectedPasskeyType}
          disabled={disabled || isPasskeyTypeDisabled(meta.type, available)}
          onClick={() => {
            // The checked entry can be clicked as well, so a caller that wants only real changes
            // must compare the types itself, as the Keyloom row does.
            closeMenu();
            setSelectedPasskeyType(meta.type);
          }}
        />
      ));
  return (
    <Menu {...menuProps} className={classes.menu} listProps={{ "aria-label": "Passkey types" }}>
      {({ closeMenu }) => (
        <>
          <div className={classes.header}>
            Hardware:
            <br />
            Touch/Face ID, Windows Hello, FIDO2, etc.
          </div>
          {itemsOf(true, closeMenu)}
          <MenuSeparator />
          <div className={classes.header}>Software</div>
          {itemsOf(false, closeMenu)}
        </>
      )}
    </Menu>
  );
}

interface ItemProps extends PasskeyTypeMeta {
  isDefault: boolean;
  checked: boolean;
  disabled: boolean;
  onClick: () => void;
}

/**
 * Props not picked out here, among them `disabled` and `onClick`, pass straight on to MenuItem.
 */
function PasskeysTypesMenuItem({
  type,
  opensshVersion,
  opensshReleaseDate,
  isDefault,
  checked,
  ...itemProps
}: ItemProps) {
  const { classes, cx } = useStyles();
  // False for an enabled item and undefined for a disabled one without a text; both fall back to
  // the version and date. For a disabled "ECDSA-SK" the warning takes the place of both.
  const reason = itemProps.disabled && mapDisabledPasskeyDescription[type];
  return (
    <MenuItem
      {...itemProps}
      aria-label={type}
      aria-current={checked}
      className={classes.item}
      endAdornment={checked && <CheckIcon />}
    >
      <span className={classes.line}>
        {type}
        {isDefault && <KeyloomBadge>Default</KeyloomBadge>}
      </span>
      <span className={cx(classes.line, classes.detail)}>
        {reason && <WarningIcon width={12} height={12} />}
        {reason || opensshVersion}
        {!reason && opensshReleaseDate && (
          <span className={classes.date}>- {opensshReleaseDate} release date</span>
        )}
      </span>
    </MenuItem>
  );
}
