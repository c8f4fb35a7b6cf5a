/*
 * Lays out the card that the protocols share: port, credentials, the rows passed as children, and
 * a button that reveals the empty rows. Changes to the protocol's own settings go through the
 * section, whereas those that reach both protocols go straight to the form. Optional rows read the
 * same section, so one press of the button shows them all.
 */
import { type ReactNode, useState } from "react";
import type { CredentialsMode } from "#shared/records/credentials-mode.ts";
import { isIdentityEditable } from "#shared/records/identity-editable.ts";
import { applySharingMode, changeCredentialsMode } from "#shared/vaults/credentials-placement.ts";
import { CredentialsCard, type IdentityChange } from "../../credentials/index.ts";
import { Button, Divider, DownArrowIcon, defineStyles, FormCard, HidableField } from "../../kit/index.ts";
import { protocols } from "./protocols.ts";
import { SectionHeader } from "./section-header.tsx";
import type { Section } from "./use-section.ts";

const cardLabels = { ssh: "Ssh config form", telnet: "Telnet config form" };

const useStyles = defineStyles()({
  // The banner stands below the header, but Tab reaches it first, and leads from the port straight to the user name.
  port: { display: "flex", flexDirection: "column-reverse", gap: 10 },
  divider: { "&&&": { margin: "15px 0" } },
  row: { display: "flex", flexDirection: "column", gap: 10 },
  showMore: { "&&": { justifyContent: "flex-start", paddingLeft: 11, fontWeight: 450 } },
});

/** The card of one protocol: its port, its credentials, and then the given rows. */
export function SectionCard({ section, children }: { section: Section; children: ReactNode }) {
  const { classes } = useStyles();
  const { form, root, protocol, promo } = section;

  const changeIdentity = ({ identity, saveToSecondConfig }: IdentityChange) => {
    // Credentials that are not a visible identity belong to this record, so they take on its
    // sharing mode. A visible identity is passed on unchanged.
    const placed = identity.is_visible ? identity : { ...identity, ...applySharingMode(root) };
    // Usually only this card's protocol changes. Otherwise ssh_config.identity and
    // telnet_config.identity receive the same value in one update.
    if (!saveToSecondConfig) return section.change({ identity: placed });
    form.updateFieldValues(
      protocols.map((each) => ({ fieldName: `${each}_config.identity`, fieldValue: placed })),
    );
  };
  const changeMode = (mode: CredentialsMode) => {
    // Works on a clone, so the record being edited changes only through the form.
    const changed = changeCredentialsMode(root.clone(), mode);
    const fieldNames = ["credentials_mode", "ssh_config", "telnet_config"] as const;
    // The mode and both configs are written together, so the form never holds a new mode beside
    // credentials placed for the old one.
    form.updateFieldValues(fieldNames.map((fieldName) => ({ fieldName, fieldValue: changed[fieldName] })));
  };

  return (
    <FormCard role="form" aria-label={cardLabels[protocol]}>
      <div className={classes.port}>
        {promo.port.banner}
        <SectionHeader section={section} />
      </div>
      <Divider className={classes.divider} />
      <CredentialsCard
        root={root}
        path={protocol}
        identity={section.config.identity}
        disabled={!isIdentityEditable(root, section.disabled)}
        groupPromoBanner={promo.identity.banner}
        groupPromoIcon={promo.identity.icon}
        onIdentityChange={changeIdentity}
        onChangeCredentialsMode={changeMode}
      />
      <Divider className={classes.divider} />
      {children}
      {!section.areEmptyRowsShown && (
        <Button
          fullWidth
          size="medium"
          variant="ghost"
          color="regularLight"
          className={classes.showMore}
          leftIcon={<DownArrowIcon />}
          onClick={section.showEmptyRows}
        >
          Show more
        </Button>
      )}
    </FormCard>
  );
}

interface OptionalRowProps {
  section: Section;
  /** The saved record has a value for the row. */
  isFilled: unknown;
  children: ReactNode;
}

/**
 * Hides a row that has nothing saved in it until the user asks for the empty rows.
 */
export function OptionalRow({ section, isFilled, children }: OptionalRowProps) {
  const { classes } = useStyles();
  // Set on the first focus anywhere inside the row and not reset while the row is mounted. If
  // somebody clears a saved snippet and the save empties isFilled, the row stays, and so does the
  // caret.
  const [isUsed, setUsed] = useState(false);
  return (
    <HidableField visible={section.areEmptyRowsShown || isUsed || Boolean(isFilled)}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: it only keeps the row, in which somebody may type, when it is saved empty */}
      <div className={classes.row} onFocus={() => setUsed(true)}>
        {children}
      </div>
    </HidableField>
  );
}
