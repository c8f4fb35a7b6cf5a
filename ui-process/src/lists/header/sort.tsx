import type { SortOrder } from "../filters/filters.ts";
import { type Choice, ChoiceMenu } from "./choice-menu.tsx";
import { AToZIcon, NewestFirstIcon, OldestFirstIcon, ZToAIcon } from "./header-icons.tsx";

const orders: (SortOrder & Choice)[] = [
  { type: "name", reverse: false, title: "A to Z", icon: AToZIcon },
  { type: "name", reverse: true, title: "Z to A", icon: ZToAIcon, hasSeparatorAfter: true },
  { type: "date", reverse: false, title: "Newest first", icon: NewestFirstIcon },
  { type: "date", reverse: true, title: "Oldest first", icon: OldestFirstIcon },
];

interface SortProps {
  sort: SortOrder;
  onChange: (change: { sort: SortOrder }) => void;
  dark?: boolean;
}

export function Sort({ sort, onChange, dark }: SortProps) {
  return (
    <ChoiceMenu
      label="Sort options"
      choices={orders}
      current={
        orders.find(({ type, reverse }) => type === sort.type && reverse === sort.reverse) ?? orders[0]!
      }
      onChoose={({ type, reverse }) => onChange({ sort: { type, reverse } })}
      dark={dark}
    />
  );
}
