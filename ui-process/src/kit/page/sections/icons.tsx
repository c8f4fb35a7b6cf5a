/*
 * Shows the icons of the kit in four groups: the registry used for records and systems, icons with
 * spinners, interface icons and illustrations. The last two are not listed by hand but found among
 * the kit's exports. An export counts as an icon when it is an object whose displayName equals its
 * export name, so a plain function component, or an icon with a different displayName, does not
 * appear.
 */
import { useState } from "react";
import * as kit from "../../index.ts";
import { Examples, OnColor, type SectionContent } from "../section.tsx";

/**
 * The kit is imported as a namespace because its exports are searched below. The registry is
 * renamed, since this module exports its own "icons".
 */
const {
  EntityIcon,
  entityIcons,
  IconContainer,
  icons: registry,
  RectangleSpinner,
  RectangleSpinnerImpl,
  ShapedIcon,
  Typography,
  VellmarEntityIcon,
} = kit;

/** Every icon that the kit exports, by name. */
const exportedIcons = Object.entries(kit as Record<string, unknown>).filter(
  ([name, value]) =>
    typeof value === "object" && value !== null && "displayName" in value && value.displayName === name,
) as [string, kit.Icon][];

/**
 * Splits the exported icons by name alone: "HostsIcon" goes to the interface group, and a name
 * without that ending goes to the illustrations. Renaming an icon can therefore move it to the
 * other group.
 */
const isIllustration = (name: string) => !name.endsWith("Icon");

/**
 * The fixed width keeps the grid even. The caption takes the full width so that a long name is cut
 * with an ellipsis and does not widen the cell.
 */
const Named = ({ name, children }: { name: string; children: React.ReactNode }) => (
  <div style={{ display: "flex", flexDirection: "column", alignItems: "center", gap: 8, width: 108 }}>
    <div style={{ display: "flex", alignItems: "center", minHeight: 36 }}>{children}</div>
    <Typography variant="body2" color="secondary" ellipsis align="center" style={{ width: "100%" }}>
      {name}
    </Typography>
  </div>
);

export const icons: SectionContent = {
  id: "icons",
  title: "Icons and illustrations",
  Content: () => {
    // Used as the key of the "auto, once" icon. A click turns 0 into 1, so React discards the old
    // icon and mounts a new one, which starts its spinner afresh. With a constant key the icon
    // would stay mounted and keep its state.
    const [round, setRound] = useState(0);
    return (
      <>
        <Examples title="Records, operating systems, tabs and clouds">
          {Object.keys(registry).map((name) => (
            <Named key={name} name={name}>
              <VellmarEntityIcon icon={name} />
            </Named>
          ))}
        </Examples>
        <Examples title="With a spinner, and on other squares">
          {(["pending", "error", "success"] as const).map((status) => (
            <Named key={status} name={status}>
              <VellmarEntityIcon icon="ubuntu" displaySpinner spinnerStatus={status} />
            </Named>
          ))}
          <Named name="auto, once">
            <kit.InlineButton onClick={() => setRound(round + 1)}>
              <VellmarEntityIcon key={round} icon="debian" displaySpinner spinnerStatus="auto" />
            </kit.InlineButton>
          </Named>
          <Named name="of a tab">
            <span style={{ borderRadius: 10 }}>
              <RectangleSpinner>
                <EntityIcon icon="local" />
              </RectangleSpinner>
            </span>
          </Named>
          <Named name="thin">
            <span style={{ borderRadius: "50%" }}>
              <RectangleSpinnerImpl status="pending" shape="thin">
                <span style={{ display: "flex", padding: 6 }}>
                  <ShapedIcon color="var(--green)">A</ShapedIcon>
                </span>
              </RectangleSpinnerImpl>
            </span>
          </Named>
          <Named name={Object.keys(entityIcons)[0]!}>
            <IconContainer size={16}>
              <kit.HostsIcon />
            </IconContainer>
          </Named>
        </Examples>
        <Examples title="Interface">
          {exportedIcons
            .filter(([name]) => !isIllustration(name))
            .map(([name, Icon]) => (
              <Named key={name} name={name}>
                <Icon />
              </Named>
            ))}
        </Examples>
        <Examples title="Illustrations and marks">
          <OnColor>
            {exportedIcons
              .filter(([name]) => isIllustration(name))
              .map(([name, Icon]) => (
                <Icon key={name} aria-label={name} />
              ))}
          </OnColor>
        </Examples>
      </>
    );
  },
};
