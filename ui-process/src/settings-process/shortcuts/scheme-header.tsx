/*
 * Draws the name field and the menu with which schemes are renamed, selected and removed. Each
 * change goes to the shared manager first and is followed by `onChanged`, so that the parent reads
 * the result back. A rename has one path: Enter, Escape and a click elsewhere all end in the
 * field's blur, which decides whether the typed text is used. Removing a scheme waits for a
 * confirmation dialog.
 */
import { type KeyboardEvent, useRef, useState } from "react";
import { UserCancelDialogueError } from "#shared/errors.ts";
import { getSpecialKeysSeq } from "#shared/shortcuts/keys.ts";
import type { ShortcutSchemesManager } from "#shared/shortcuts/shortcut-schemes-manager.ts";
import { requestConfirmDialog } from "../../base/dialogs/promised-dialogs.ts";
import { IconButton } from "../../kit/buttons/icon-button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { InputField } from "../../kit/forms/input-field.tsx";
import { DownArrowIcon, TrashIcon } from "../../kit/icons/interface-icons.tsx";
import { Menu } from "../../kit/menus/menu.tsx";
import { MenuItem } from "../../kit/menus/menu-item.tsx";

/**
 * `remove` is declared as a type parameter so that the `entry` rule can refer to its class. The
 * trash button stays transparent until its menu item is hovered or holds the focus.
 */
const useStyles = defineStyles<void, "remove">()((_theme, _parameters, classes) => ({
  header: {
    display: "flex",
    gap: 10,
    // The name of a built-in scheme cannot be edited, but it must be easy to read.
    "&& .MuiOutlinedInput-root .MuiInputBase-input.Mui-disabled": {
      WebkitTextFillColor: "var(--text-primary)",
    },
  },
  arrow: { transition: "transform 0.2s" },
  turned: { transform: "rotate(180deg)" },
  entry: { minWidth: 240, [`&:not(:hover, :focus-within) .${classes.remove}`]: { opacity: 0 } },
  remove: {},
}));

interface SchemeHeaderProps {
  manager: ShortcutSchemesManager;
  current: ShortcutSchemesManager["currentScheme"];
  onChanged(): void;
}

/** The current scheme's name, which can be edited if the scheme is the user's own, and the menu of all schemes. */
export function SchemeHeader({ manager, current, onChanged }: SchemeHeaderProps) {
  const { classes, cx } = useStyles();
  const name = current?.name ?? "Disabled";
  // Undefined means that nothing has been typed, and the field then shows the scheme's real name.
  const [draft, setDraft] = useState<string>();
  // A ref, not state: the blur handler runs within the same key event, before a new render could
  // give it a changed state value.
  const isDiscarded = useRef(false);

  const rename = () => {
    // The manager refuses an empty name and the name of another scheme.
    if (draft !== undefined && !isDiscarded.current) manager.renameScheme(name, draft.trim());
    // Whether the name was accepted, refused or discarded, the field goes back to what the manager
    // reports.
    setDraft(undefined);
    onChanged();
  };
  const leaveByKey = (event: KeyboardEvent) => {
    // Keys pressed together with a modifier are left to the field, as is ordinary typing.
    if (getSpecialKeysSeq(event).length > 0 || !["Enter", "Escape"].includes(event.key)) return;
    // Must be set before `blur()`, which calls `rename` at once.
    isDiscarded.current = event.key === "Escape";
    (event.target as HTMLElement).blur();
  };
  const select = (scheme?: string) => {
    manager.selectScheme(scheme);
    onChanged();
  };
  // The scheme is deleted after the dialog is confirmed. A cancelled dialog rejects, and that
  // rejection is swallowed, so nothing changes.
  const remove = (scheme: string) =>
    requestConfirmDialog({
      title: "Remove shortcuts scheme",
      text: "Are you sure you want to delete shortcuts scheme?",
      confirmButtonTitle: "Remove",
      buttonColor: "destructive",
    }).then(() => {
      manager.deleteScheme(scheme);
      onChanged();
    }, UserCancelDialogueError.swallow);

  return (
    <div className={classes.header}>
      <InputField
        fullWidth
        value={draft ?? name}
        placeholder={name}
        disabled={!current?.value.editable}
        slotProps={{ htmlInput: { "aria-label": "Scheme name" } }}
        onFocus={({ target }) => {
          // Escape leaves the flag set. Without this reset the next rename would be dropped as
          // well.
          isDiscarded.current = false;
          target.select();
        }}
        onChange={({ target }) => setDraft(target.value)}
        onKeyDown={leaveByKey}
        onBlur={rename}
      />
      <Menu
        position="right"
        toggler={(isOpen) => (
          <IconButton aria-label="Shortcut schemes">
            <DownArrowIcon className={cx(classes.arrow, isOpen && classes.turned)} />
          </IconButton>
        )}
      >
        {({ closeMenu }) =>
          [undefined, ...Object.keys(manager.shortcutSchemes)].map((scheme) => {
            // Undefined for the "Disabled" entry and for schemes that are not editable. These get
            // no trash button, and the Delete key does nothing on them.
            const askToRemove =
              scheme && manager.shortcutSchemes[scheme]!.editable
                ? () => {
                    closeMenu();
                    void remove(scheme);
                  }
                : undefined;
            return (
              <MenuItem
                key={scheme ?? ""}
                selected={scheme === current?.name}
                className={classes.entry}
                onClick={() => {
                  // The `scheme` of the "Disabled" entry is undefined, and selecting it switches
                  // shortcuts off.
                  closeMenu();
                  select(scheme);
                }}
                onKeyUp={({ key }) => key === "Delete" && askToRemove?.()}
                endAdornment={
                  askToRemove && (
                    <IconButton
                      size="small"
                      variant="ghost"
                      aria-label={`Remove ${scheme}`}
                      className={classes.remove}
                      onClick={(event) => {
                        // Keeps the click from reaching the menu item, which would select the
                        // scheme that is about to be removed.
                        event.stopPropagation();
                        askToRemove();
                      }}
                    >
                      <TrashIcon />
                    </IconButton>
                  )
                }
              >
                {scheme ?? "Disabled"}
              </MenuItem>
            );
          })
        }
      </Menu>
    </div>
  );
}
