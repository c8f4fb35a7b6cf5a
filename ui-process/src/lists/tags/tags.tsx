/*
 * Draws the tag filter for hosts: a button that opens a menu with a search field, a tickable row
 * for each tag and an entry that clears the filter. The ticked tags belong to the caller, and each
 * change hands it a complete new list. The tags themselves come from the store, along with whether
 * the user may edit them. Renaming and removing are passed on to the tag changes hook, and their
 * effect comes back through the store, where labels that no longer exist are taken out of the
 * filter.
 */
import { type KeyboardEvent, type MouseEvent, useEffect, useState } from "react";
import { useSelector } from "react-redux";
import { tagsWithPermissionSelector } from "#shared/state/tags-filter.ts";
import { Button } from "../../kit/buttons/button.tsx";
import { IconButton } from "../../kit/buttons/icon-button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { Input } from "../../kit/forms/small-fields.tsx";
import { PencilIcon, SearchIcon, TrashIcon } from "../../kit/icons/interface-icons.tsx";
import { Menu } from "../../kit/menus/menu.tsx";
import { MenuItem, MenuSeparator } from "../../kit/menus/menu-item.tsx";
import { Tag } from "../../kit/selectors/checkbox.tsx";
import { Typography } from "../../kit/text/typography.tsx";
import { TagIcon } from "../header/header-icons.tsx";
import { useTagChanges } from "./use-tag-changes.ts";

interface TagsProps {
  selectedTags: readonly string[];
  /**
   * Gets the whole new selection, not just the tag that changed.
   */
  onChange: (change: { tags: string[] }) => void;
}

/**
 * Naming "buttons" in the type lets the row's style refer to that class. The buttons are
 * transparent until the row is hovered or holds the focus, so they can also be reached by
 * keyboard.
 */
const useStyles = defineStyles<void, "buttons">()((_theme, _parameters, classes) => ({
  menu: { width: 260, marginTop: 5 },
  filtering: { "&& svg": { color: "var(--text-accent)" } },
  search: {
    display: "flex",
    alignItems: "center",
    gap: 11,
    height: 36,
    padding: "0 11px",
    "& > svg": { flexShrink: 0, color: "var(--text-secondary)" },
  },
  list: { maxHeight: 324, overflowY: "auto" },
  tag: { height: 36, paddingRight: 5, [`&:is(:hover, :focus-within) .${classes.buttons}`]: { opacity: 1 } },
  buttons: { display: "flex", gap: 2, opacity: 0 },
  note: { display: "flex", flexDirection: "column", gap: 5, padding: "15px 20px", textAlign: "center" },
}));

/** The button and the menu by which hosts are filtered by their tags. */
export function Tags({ selectedTags, onChange, dark }: TagsProps & { dark?: boolean }) {
  const { classes } = useStyles();
  const tags = useSelector(tagsWithPermissionSelector);

  // A tag that was renamed or removed elsewhere could not be unticked any more, and would hide every host.
  useEffect(() => {
    // With "old" and "web" ticked and "old" gone from the store, only "web" remains. The caller is
    // told only if the list became shorter; reporting an equal list each time could run this
    // effect again and again, as filter() returns a new array.
    const remaining = selectedTags.filter((selected) => tags.some(({ label }) => label === selected));
    if (remaining.length < selectedTags.length) onChange({ tags: remaining });
  }, [tags, selectedTags, onChange]);

  return (
    <Menu
      position="right"
      dark={dark}
      className={classes.menu}
      toggler={
        <IconButton
          size="medium"
          aria-label="Filter by tags"
          className={selectedTags.length > 0 ? classes.filtering : undefined}
        >
          <TagIcon />
        </IconButton>
      }
    >
      {({ closeMenu }) =>
        tags.length > 0 ? (
          <TagsList selectedTags={selectedTags} onChange={onChange} closeMenu={closeMenu} />
        ) : (
          <div className={classes.note}>
            <Typography bold>No tags yet</Typography>
            <Typography color="secondary">You can add tags when editing a host.</Typography>
          </div>
        )
      }
    </Menu>
  );
}

/** The menu would take a typed letter for the first one of an entry. */
function keepTyping(event: KeyboardEvent): void {
  // Escape, Tab and ArrowDown still reach the menu, so it can be closed or walked through from the
  // search field. Other keys stay with the input.
  if (!["Escape", "Tab", "ArrowDown"].includes(event.key)) event.stopPropagation();
}

/**
 * Drawn only while the store has tags, so an empty list in here means that the search matches none
 * of them.
 */
function TagsList({ selectedTags, onChange, closeMenu }: TagsProps & { closeMenu: () => void }) {
  const { classes } = useStyles();
  const [search, setSearch] = useState("");
  // The match heeds case and may lie anywhere in the label. It narrows only what is listed: a
  // ticked tag that the search hides stays in the filter.
  const tags = useSelector(tagsWithPermissionSelector).filter(({ label }) => label.includes(search));
  const { rename, remove } = useTagChanges();

  // Builds a new array either way, as the given one is read-only: ticking "web" after "old" gives
  // "old", "web", and ticking "old" again leaves "web".
  const toggle = (label: string) =>
    onChange({
      tags: selectedTags.includes(label)
        ? selectedTags.filter((each) => each !== label)
        : [...selectedTags, label],
    });
  // Makes a click handler for a button that sits inside a row. Without stopping the event, the
  // click would go on to the row and tick the tag as well. The menu is closed before the change
  // begins, since both changes open a dialog first.
  const insteadOfToggling = (change: (label: string) => unknown, label: string) => (event: MouseEvent) => {
    event.stopPropagation();
    closeMenu();
    change(label);
  };

  return (
    <>
      <div className={classes.search}>
        <SearchIcon />
        <Input
          fullWidth
          placeholder="Search tags"
          value={search}
          onChange={({ target }) => setSearch(target.value)}
          onKeyDown={keepTyping}
        />
      </div>
      <MenuSeparator />
      <div className={classes.list}>
        {tags.map(({ label, canEdit }) => {
          const isSelected = selectedTags.includes(label);
          // A ticked tag has no buttons, so it must be unticked before it can be renamed or
          // removed here. Otherwise the change could take its label out of the filter that is in
          // use.
          const buttons = canEdit && !isSelected && (
            <span className={classes.buttons}>
              <IconButton size="small" aria-label="Edit tag" onClick={insteadOfToggling(rename, label)}>
                <PencilIcon />
              </IconButton>
              <IconButton size="small" aria-label="Remove tag" onClick={insteadOfToggling(remove, label)}>
                <TrashIcon />
              </IconButton>
            </span>
          );
          // The explicit label keeps the row's accessible name to the tag alone, without the names
          // of the buttons in it.
          return (
            <MenuItem
              key={label}
              role="menuitemcheckbox"
              aria-label={label}
              aria-checked={isSelected}
              className={classes.tag}
              endAdornment={buttons}
              onClick={() => toggle(label)}
            >
              <Tag name={label} selected={isSelected} noCustom />
            </MenuItem>
          );
        })}
      </div>
      {tags.length === 0 && (
        <Typography color="secondary" className={classes.note}>
          No tags found. You can add tags when editing a host.
        </Typography>
      )}
      <MenuSeparator />
      <Button
        role="menuitem"
        variant="ghost"
        size="medium"
        fullWidth
        disabled={selectedTags.length === 0}
        aria-disabled={selectedTags.length === 0}
        onClick={() => onChange({ tags: [] })}
      >
        Clear
      </Button>
    </>
  );
}
