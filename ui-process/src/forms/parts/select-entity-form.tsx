/*
 * Lays out a picker around rows that its caller supplies, and moves the focus between the search
 * and those rows. The caller owns the filters: the search and the sort get their current values
 * and report changes through onFiltersChanged. Key presses reach moveToRow from the search
 * directly, and from the rows by bubbling to the body; a caller that passes onSearchKeyDown takes
 * over both.
 */
import { type KeyboardEvent, type ReactNode, useRef } from "react";
import { useSelector } from "react-redux";
import { defaultVaultToSaveSelector } from "#shared/state/vaults.ts";
import type { Placed } from "#shared/vaults/vault-record.ts";
import {
  defineStyles,
  EmptyScreenCard,
  EmptyScreenIcon,
  EmptyScreenWrapper,
  Form,
  FormBackButton,
  FormHeader,
  HeaderTitle,
  PlusIcon,
  ToolbarButton,
} from "../../kit/index.ts";
import { CompactSearch, type Filters, Sort } from "../../lists/index.ts";
import { useVaultByConfig } from "../../vaults/index.ts";
import { useFocusAfterSlide } from "./form-slider.tsx";
import { VaultFormControl } from "./vault-field.tsx";

interface SelectEntityFormProps {
  title: string;
  /** The vault whose records are listed. Without it, none is shown under the title. */
  vault?: Placed;
  filters: Filters;
  onFiltersChanged: (change: Partial<Filters>) => void;
  /** For a list that moves through its rows itself. */
  onSearchKeyDown?: (event: KeyboardEvent) => void;
  additionalFilters?: ReactNode;
  add: {
    isEmpty: boolean;
    title: string;
    description: ReactNode;
    icon: ReactNode;
    newButtonContent?: string;
    /** Without it there is no New button. */
    onAdd?: () => void;
  };
  onClose: () => void;
  children: ReactNode;
}

const useStyles = defineStyles()({
  filters: { display: "flex", flexShrink: 0, alignItems: "center", gap: 5, padding: 10 },
  search: { display: "flex", flex: 1, justifyContent: "flex-end", minWidth: 0 },
  body: { display: "flex", flex: 1, flexDirection: "column", minHeight: 0, overflowY: "auto" },
  empty: { padding: 20, textAlign: "center" },
});

/**
 * Rows are looked up in the DOM at each key press, so the result follows whatever the caller has
 * rendered by then, in document order. An li counts as a row only with tabindex 0.
 */
const rowsOf = (list: Element): HTMLElement[] => [
  ...list.querySelectorAll<HTMLElement>('li[tabindex="0"], input[type="checkbox"]'),
];

/** The arrow keys lead from the search into the list, and through it. So does Enter in the search. */
function moveToRow(event: KeyboardEvent, list: Element): void {
  const rows = rowsOf(list);
  // The search is not among the rows, so it has index -1: ArrowDown leads to row 0, and ArrowUp to
  // index -2, where nothing takes the focus. From row 0 ArrowUp gives -1, so the focus stays there
  // too.
  const current = rows.indexOf(event.target as HTMLElement);
  const isForward = event.key === "ArrowDown" || (event.key === "Enter" && current < 0);
  // While an input method composes text, Enter and the arrows belong to it. Enter on a row also
  // ends here and keeps its default action.
  if (event.nativeEvent.isComposing || !(isForward || event.key === "ArrowUp")) return;
  event.preventDefault();
  rows[current + (isForward ? 1 : -1)]?.focus();
}

/** The frame of a picker: header, New button, search and sort, and the list or its empty card. */
export function SelectEntityForm(props: SelectEntityFormProps) {
  const { title, filters, onFiltersChanged, add, onClose } = props;
  const { classes } = useStyles();
  const search = useRef<HTMLInputElement>(null);
  useFocusAfterSlide(search);
  const list = useRef<HTMLDivElement>(null);
  const defaultVault = useSelector(defaultVaultToSaveSelector);
  // The heading shows this vault only if the caller passed one; the default fills in when that one
  // is not found.
  const vault = useVaultByConfig(props.vault) ?? defaultVault;
  const heading = (
    <>
      <FormBackButton onClick={onClose} />
      <HeaderTitle title={title}>
        {props.vault && <VaultFormControl disabled selectedVault={vault} />}
      </HeaderTitle>
    </>
  );
  return (
    <Form aria-label={title} onEsc={onClose}>
      <FormHeader showBorder left={heading} />
      <div className={classes.filters}>
        {add.onAdd && !filters.search && (
          <ToolbarButton leftIcon={<PlusIcon />} onClick={add.onAdd}>
            {add.newButtonContent}
          </ToolbarButton>
        )}
        <div className={classes.search}>
          <CompactSearch
            inputRef={search}
            search={filters.search}
            onChange={onFiltersChanged}
            onKeyDown={props.onSearchKeyDown ?? ((event) => moveToRow(event, list.current!))}
            isDynamicSize
            isOnlySearch={!add.onAdd}
            withoutMargins
          />
        </div>
        <Sort sort={filters.sort} onChange={onFiltersChanged} />
        {props.additionalFilters}
      </div>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: it only handles keys that come from its rows */}
      <div
        ref={list}
        className={classes.body}
        onKeyDown={(event) => {
          // Keys from other controls in the list, such as a text field, keep their usual effect.
          // With index -1, moveToRow would treat them like the search.
          if (!props.onSearchKeyDown && rowsOf(event.currentTarget).includes(event.target as HTMLElement))
            moveToRow(event, event.currentTarget);
        }}
      >
        {add.isEmpty ? (
          <EmptyScreenWrapper className={classes.empty}>
            <EmptyScreenCard
              icon={<EmptyScreenIcon>{add.icon}</EmptyScreenIcon>}
              title={add.title}
              text={add.description}
            />
          </EmptyScreenWrapper>
        ) : (
          props.children
        )}
      </div>
    </Form>
  );
}
