/*
 * Draws the edit panel for one vault and keeps no values of its own. The fields show the draft,
 * each change goes to the page controller, and the changed draft comes back with the next render.
 * The button and the Enter key both end in page.handleSubmit, which decides whether anything is
 * saved. The rights in the draft choose between a field and plain text for the name.
 */
import { type KeyboardEvent, useEffect } from "react";
import type { VaultWithMembers } from "#shared/vaults/permissions.ts";
import {
  isNewVaultWithMembers,
  isPersonalVault,
  isTeamVaultWithoutAccess,
} from "#shared/vaults/vault-record.ts";
import {
  Button,
  CheckIcon,
  defineStyles,
  FormCard,
  FormContent,
  InputField,
  Typography,
} from "../../../kit/index.ts";
import { VaultTile } from "../../vault-icons.tsx";
import { PanelActions } from "../panel-actions.tsx";
import type { VaultsController } from "../use-vaults-list.ts";
import { VaultAccessBanner } from "./vault-access-banner.tsx";
import { VaultMembersSection } from "./vault-members-section.tsx";

/** The longest name that the service takes. */
const MAX_NAME_LENGTH = 100;

const useStyles = defineStyles()({
  form: { display: "flex", flex: 1, flexDirection: "column", minHeight: 0 },
  cards: { gap: 10 },
  name: { display: "flex", alignItems: "flex-start", gap: 10 },
  staticName: { alignSelf: "center" },
});

interface VaultFormProps {
  page: VaultsController;
  /**
   * Passed beside the page because page.draft is undefined while no vault is open; here it must
   * exist.
   */
  draft: VaultWithMembers;
}

/** A vault's name and the people who have it. */
export function VaultForm({ page, draft }: VaultFormProps) {
  const { classes } = useStyles();
  // Changes the title and, like a personal vault, leaves the banner without the members section.
  const hasNoAccess = isTeamVaultWithoutAccess(draft);
  return (
    <form
      noValidate
      className={classes.form}
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load a new page.
        event.preventDefault();
        page.handleSubmit();
      }}
    >
      <FormContent className={classes.cards}>
        <FormCard>
          <div className={classes.name}>
            <VaultTile vault={draft} />
            <VaultNameField page={page} draft={draft} />
          </div>
        </FormCard>
        <FormCard>
          <Typography component="h3" bold color="primary">
            {hasNoAccess ? "No access to this vault" : "People with access to this vault"}
          </Typography>
          <VaultAccessBanner vault={draft} />
          {!isPersonalVault(draft) && !hasNoAccess && <VaultMembersSection page={page} draft={draft} />}
        </FormCard>
      </FormContent>
      {page.form.isEditable && (
        <PanelActions>
          <SubmitButton page={page} draft={draft} />
        </PanelActions>
      )}
    </form>
  );
}

function VaultNameField({ page, draft }: VaultFormProps) {
  const { classes } = useStyles();
  const { form, flow, vaultNameInputRef } = page;
  // The focus is lost with a screen that this form replaces, and while the form is disabled.
  useEffect(() => {
    // The body is the active element when nothing has the focus, so a field that the user is in
    // keeps it. The effect runs on mount and when a save starts or ends; at the end the field is
    // enabled again and can take the focus back. With a static name the ref is empty and nothing
    // happens.
    if (document.activeElement === document.body) vaultNameInputRef.current?.focus({ preventScroll: true });
  }, [flow.isPending]);

  if (!draft.permissions.has("editName")) {
    return (
      <Typography bold ellipsis title="Vault name static" className={classes.staticName}>
        {draft.name}
      </Typography>
    );
  }
  // Escape goes no further than this field and moves the focus to the panel around it. Enter that
  // confirms a composed character, as in Japanese input, is not taken for a submit.
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    if (event.key === "Escape") {
      event.stopPropagation();
      event.currentTarget.closest("aside")?.focus();
    } else if (event.key === "Enter" && !event.nativeEvent.isComposing) {
      // The browser submits nothing while the button is disabled, and the user would not learn why.
      event.preventDefault();
      // Called even with an invalid name, since handleSubmit then makes the error show under an
      // untouched field.
      page.handleSubmit();
    }
  };
  return (
    <InputField
      fullWidth
      size="medium"
      placeholder="Vault name"
      autoComplete="off"
      inputRef={vaultNameInputRef}
      value={draft.name}
      disabled={flow.isPending}
      error={form.nameError !== undefined}
      helperText={form.nameError}
      slotProps={{ htmlInput: { title: "Vault name input field", maxLength: MAX_NAME_LENGTH, onKeyDown } }}
      onChange={({ target }) => form.setName(target.value)}
    />
  );
}

/**
 * The button is also off during a save, because isDirty is false while the flow is pending. A new
 * vault reads "Create vault" in whatever state the flow is.
 */
function SubmitButton({ page: { form, flow }, draft }: VaultFormProps) {
  // Lasts until the flow leaves this state, which the next edit causes by sending RESET.
  const isSaved = flow.state.matches({ saving: "updateSuccess" });
  const saveLabel = flow.isPending ? "Saving changes" : isSaved ? "Changes saved" : "Save changes";
  return (
    <Button
      type="submit"
      size="large"
      color="accent"
      fullWidth
      disabled={!form.isDirty || !form.isValid}
      progress={flow.isPending}
      progressPosition="left"
      leftIcon={isSaved && <CheckIcon />}
    >
      {isNewVaultWithMembers(draft) ? "Create vault" : saveLabel}
    </Button>
  );
}
