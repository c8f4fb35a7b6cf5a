/*
 * Fills the shared empty-screen card with an icon, a title and a text, for any list and with ready
 * wording for hosts.
 */
import type { ComponentProps } from "react";
import type { Icon } from "../kit/icons/create-icon.tsx";
import { HostsIcon } from "../kit/icons/interface-icons.tsx";
import { EmptyScreenCard, EmptyScreenIcon, EmptyScreenWrapper } from "../kit/layout/empty-screens.tsx";

/**
 * The icon is a component here, not an element as the card takes it, because `EmptyListScreen`
 * wraps it in `EmptyScreenIcon` itself.
 */
type EmptyListScreenProps = Omit<ComponentProps<typeof EmptyScreenCard>, "icon"> & { icon: Icon };

/** Stands in the place of a grid that has no records. */
export function EmptyListScreen({ icon: ListIcon, ...cardProps }: EmptyListScreenProps) {
  return (
    <EmptyScreenWrapper>
      <EmptyScreenCard
        {...cardProps}
        icon={
          <EmptyScreenIcon>
            <ListIcon />
          </EmptyScreenIcon>
        }
      />
    </EmptyScreenWrapper>
  );
}

export function DefaultEmptyHostsScreen() {
  return (
    <EmptyListScreen
      icon={HostsIcon}
      title="Create hosts"
      text={
        <>
          Save your connection details as hosts <wbr /> to connect in one click.
        </>
      }
    />
  );
}
