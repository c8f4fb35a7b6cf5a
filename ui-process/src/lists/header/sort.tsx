/*
 * Offers four orders in a menu whose button shows the icon of the current one. A pick goes to the
 * caller as a change of the sort field alone.
 */
import { IconButton } from "../../kit/buttons/icon-button.tsx";
import { type Choice, ChoiceMenu } from "../../kit/menus/choice-menu.tsx";
import type { SortOrder } from "../filters/filters.ts";
import { AToZIcon, NewestFirstIcon, OldestFirstIcon, ZToAIcon } from "./header-icons.tsx";

/**
 * For dates, reverse being false means newest first, so it doesn't stand for ascending in both
 * types.
 */
const orders: Choice<SortOrder>[] = [
  { name: "A to Z", icon: <AToZIcon />, value: { type: "name", reverse: false } },
  { name: "Z to A", icon: <ZToAIcon />, value: { type: "name", reverse: true } },
  {
    name: "Newest first",
    icon: <NewestFirstIcon />,
    value: { type: "date", reverse: false },
    isSetApart: true,
  },
  { name: "Oldest first", icon: <OldestFirstIcon />, value: { type: "date", reverse: true } },
];

interface SortProps {
  sort: SortOrder;
  onChange: (change: { sort: SortOrder }) => void;
  dark?: boolean;
}

export function Sort({ sort, onChange, dark }: SortProps) {
  // Compared by content, because the given sort need not be the same object as the one in the
  // list. The menu then gets the list's own value. A sort that matches no entry is shown as A to
  // Z.
  const current =
    orders.find(({ value }) => value.type === sort.type && value.reverse === sort.reverse) ?? orders[0]!;
  return (
    <ChoiceMenu
      choices={orders}
      value={current.value}
      onChange={(order) => onChange({ sort: order })}
      position="right"
      dark={dark}
      style={{ marginTop: 5 }}
      toggler={
        <IconButton size="medium" aria-label="Sort options">
          {current.icon}
        </IconButton>
      }
    />
  );
}
