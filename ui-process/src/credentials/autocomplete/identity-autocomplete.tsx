/*
 * Draws the popup list of suggested identities under a credentials field and marks the searched
 * text in its rows. It keeps no state: the parent passes the suggestions and the selected index,
 * and the mouse reports indexes back through onSelect and onChoose. Each row's id is the list's id
 * plus its index. The scroll effect finds the selected row by that id, and the field can name it
 * as its active descendant.
 */
import { Fragment, useEffect } from "react";
import type { Identity } from "#shared/records/identity.ts";
import { defineStyles, ItemLayout, KeyloomIcon, MenuSeparator, VellmarEntityIcon } from "../../kit/index.ts";
import { PositionedLayer } from "../../kit/popups/positioned-layer.tsx";
import { scrollIntoViewIfNeeded } from "../../kit/scroll-into-view.ts";
import { floatingShadow } from "../../kit/shared-rules.ts";
import { keyOf } from "../credential-kinds.ts";
import type { IdentitySearch, KeyloomSuggestion } from "./match-identities.ts";

/**
 * The length is fixed, so a row tells that there is a password but not how long it is.
 */
const HIDDEN_PASSWORD = "•".repeat(8);

const useStyles = defineStyles()({
  list: {
    maxHeight: 266,
    padding: 5,
    overflowY: "auto",
    borderRadius: "var(--corner-radius-large)",
    background: "var(--card-c)",
    boxShadow: floatingShadow,
    "& mark": { background: "none", color: "var(--text-accent)" },
  },
  row: { padding: 5, borderRadius: "var(--corner-radius-medium)", cursor: "default", scrollMargin: 5 },
  keyloomIcon: {
    display: "grid",
    placeItems: "center",
    width: 40,
    height: 40,
    borderRadius: "var(--corner-radius-medium)",
    background: "var(--keyloom-gradient)",
    color: "var(--white)",
  },
  selected: { background: "var(--row-highlighted)" },
});

interface IdentityAutocompleteProps {
  id: string;
  anchor: HTMLElement;
  suggestions: (KeyloomSuggestion | Identity)[];
  search: IdentitySearch;
  /**
   * An index into suggestions, not an identity's id. The caller keeps it within the list.
   */
  selected: number;
  onSelect: (index: number) => void;
  onChoose: (index: number) => void;
}

/** The list of identities under a field. The focus stays in the field. */
export function IdentityAutocomplete({
  id,
  anchor,
  suggestions,
  search,
  selected,
  ...handlers
}: IdentityAutocompleteProps) {
  const { classes, cx } = useStyles();
  // The focus never moves to a row, so the browser would not scroll to the selected one by itself.
  useEffect(() => {
    scrollIntoViewIfNeeded(document.getElementById(`${id}-${selected}`), false);
  }, [id, selected]);
  // Preventing the default of a mouse press keeps the focus in the field. Without that, the field
  // would blur and its parent would take the list away. Rows choose on the press itself, before
  // any click.
  return (
    <PositionedLayer
      id={id}
      role="listbox"
      aria-label="Identities"
      anchor={anchor}
      position={{ placement: "bottom-start", offset: [0, 5], flips: true }}
      className={classes.list}
      style={{ width: anchor.offsetWidth }}
      onMouseDown={(event) => event.preventDefault()}
    >
      {suggestions.map((suggestion, index) => (
        <Fragment key={"keyloomName" in suggestion ? suggestion.keyloomName : suggestion.local_id}>
          {/* biome-ignore lint/a11y/useFocusableInteractive: the field takes the keys */}
          <div
            id={`${id}-${index}`}
            role="option"
            aria-selected={index === selected}
            className={cx(classes.row, index === selected && classes.selected)}
            onMouseMove={() => handlers.onSelect(index)}
            onMouseDown={() => handlers.onChoose(index)}
          >
            {"keyloomName" in suggestion ? (
              <ItemLayout
                icon={
                  <span className={classes.keyloomIcon}>
                    <KeyloomIcon width={20} height={20} />
                  </span>
                }
                title={<mark>Keyloom</mark>}
                subtitle={<Highlight source={`@${suggestion.keyloomName}`} target={search.username} />}
              />
            ) : (
              <IdentitySuggestion identity={suggestion} search={search} />
            )}
          </div>
          {"keyloomName" in suggestion && suggestions.length > 1 && <MenuSeparator />}
        </Fragment>
      ))}
    </PositionedLayer>
  );
}

/** Only Keychain identities are listed, and their passwords are never shown here. */
function IdentitySuggestion({ identity, search }: { identity: Identity; search: IdentitySearch }) {
  const { displayLabel, username } = identity;
  // A missing password or key drops out before joining, so there is no stray comma.
  const secrets = [identity.password && HIDDEN_PASSWORD, keyOf(identity)?.label].filter(Boolean).join(", ");
  // For the user name "kim" with only a password the subtitle reads "kim, ••••••••"; with no
  // secrets it is "kim - " and the login method in lower case. Without a user name the leading
  // separator is left out.
  const rest = secrets ? `, ${secrets}` : ` - ${identity.authMethod.toLowerCase()}`;
  // While both search fields are empty, the label is its own target and is marked whole. If only a
  // password is typed, the target is empty and nothing in the label is marked.
  return (
    <ItemLayout
      icon={<VellmarEntityIcon icon="identity" />}
      title={
        <span title={displayLabel}>
          <Highlight
            source={displayLabel}
            target={search.username || search.password ? search.username : displayLabel}
          />
        </span>
      }
      subtitle={
        <span title={`${username ?? ""}${rest}`}>
          <Highlight source={username ?? ""} target={search.username} />
          {username ? rest : secrets || identity.authMethod}
        </span>
      }
    />
  );
}

function Highlight({ source, target }: { source: string; target: string }) {
  // Only the first occurrence is marked: "plo" in "deploy" starts at 2 and gives "de", the marked
  // "plo" and "y". An empty target counts as not found, since indexOf would report it at 0.
  const start = target ? source.indexOf(target) : -1;
  if (start < 0) return source;
  return (
    <>
      {source.slice(0, start)}
      <mark>{target}</mark>
      {source.slice(start + target.length)}
    </>
  );
}
