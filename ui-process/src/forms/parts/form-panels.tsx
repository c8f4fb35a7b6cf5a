import { type ReactNode, useEffect } from "react";
import type { Init } from "#shared/records/base-entity.ts";
import type { VaultConfig } from "#shared/records/vault.ts";
import {
  defineStyles,
  Form,
  FormBackButton,
  FormContent,
  FormHeader,
  FormSaveButton,
  HeaderTitle,
  Hint,
  IconButton,
  InlineButton,
  InsideEntityProvider,
  type MenuItemRecord,
  MoreIcon,
  menuHasNothingToShow,
  useContextMenu,
  WarningCircleIcon,
} from "../../kit/index.ts";
import { EntitiesContextMenu } from "../../lists/index.ts";
import type { FormEntity } from "../saving/stored-records.ts";
import type { EntityForm } from "../saving/use-entity-form.ts";
import { FormCloseButton, FormFooter } from "./form-parts.tsx";
import { FormStage } from "./form-slider.tsx";
import { SavingStatusBadge } from "./saving-status-badge.tsx";
import { VaultFormCard, VaultFormControl } from "./vault-field.tsx";

interface PanelProps<Entity extends FormEntity> {
  form: EntityForm<Entity>;
  title: string;
  onClose: () => unknown;
  /** Without it, a chosen vault is laid over the record. `null` takes the choice away. */
  onChangeVault?: ((target: VaultConfig) => void) | null;
  /** The action buttons at the bottom. */
  footer?: ReactNode;
  children: ReactNode;
}

const useStyles = defineStyles()({ failure: { flexShrink: 0, padding: "10px 10px 0" } });

/** A failed save has been shown by the form itself. */
const ignoreFailure = () => undefined;

function vaultFieldOf<Entity extends FormEntity>({ form, onChangeVault }: PanelProps<Entity>) {
  return {
    entry: form.editableEntity,
    isValid: form.isValid,
    isManualSave: form.isManualSave,
    focusRequiredFields: form.focusRequiredFields,
    moveRecord: (move: Parameters<typeof form.moveRecord>[0]) => form.moveRecord(move).catch(ignoreFailure),
    disabled: onChangeVault === null,
    onChangeVault: onChangeVault ?? ((target: VaultConfig) => void form.updateForm(target as Init<Entity>)),
  };
}

/** Stands between header and fields, where it is seen however far the form is scrolled. */
export function SaveFailure({ onRetry, isViewOnly }: { onRetry?: () => void; isViewOnly?: boolean }) {
  const body = isViewOnly ? (
    "You may only view this vault now. What you typed is still here."
  ) : (
    <>What you typed is still here. {onRetry && <InlineButton onClick={onRetry}>Try again</InlineButton>}</>
  );
  return (
    <div role="alert" className={useStyles().classes.failure}>
      <Hint
        color="error"
        size="medium"
        icon={WarningCircleIcon}
        title="Changes could not be saved"
        body={body}
      />
    </div>
  );
}

interface FormPanelProps {
  title: string;
  /** Under the title, for example the record's vault. */
  subtitle?: ReactNode;
  onClose: () => unknown;
  /** Before the buttons of the header. */
  badge?: ReactNode;
  menuItems?: MenuItemRecord[];
  /** The name of the menu's button. */
  menuLabel?: string;
  menuTestId?: string;
  onMenuOpen?: () => void;
  /** Between the header and the fields, where it does not scroll away. */
  notice?: ReactNode;
  footer?: ReactNode;
  children: ReactNode;
}

/** The frame of a page's panel: header with menu and close button, scrolling body, and footer. */
export function FormPanel(props: FormPanelProps) {
  const { title, onClose, menuItems, menuLabel = "Three dots button", onMenuOpen, footer } = props;
  const menu = useContextMenu();
  const openMenu = () => {
    menu.openMenu();
    onMenuOpen?.();
  };
  const buttons = (
    <>
      {props.badge}
      {menuItems && (
        <IconButton
          ref={menu.triggerRef}
          size="small"
          aria-label={menuLabel}
          data-testid={props.menuTestId}
          aria-haspopup="menu"
          aria-expanded={menu.isOpened}
          disabled={menuHasNothingToShow(menuItems)}
          onClick={openMenu}
        >
          <MoreIcon />
        </IconButton>
      )}
      <FormCloseButton onClick={() => onClose()} />
    </>
  );
  return (
    <>
      <FormStage>
        <Form hasFormTag aria-label={title} onEsc={() => onClose()}>
          <FormHeader
            showBorder
            left={<HeaderTitle title={title}>{props.subtitle}</HeaderTitle>}
            right={buttons}
          />
          {props.notice}
          <FormContent>{props.children}</FormContent>
          {footer && <FormFooter>{footer}</FormFooter>}
        </Form>
      </FormStage>
      {menuItems && (
        <EntitiesContextMenu
          variant="editForm"
          autoClose
          open={menu.isOpened}
          anchorEl={menu.triggerRef.current}
          menuItems={menuItems}
          onClose={menu.closeMenu}
        />
      )}
    </>
  );
}

type EntityFormPanelProps<Entity extends FormEntity> = PanelProps<Entity> &
  Pick<FormPanelProps, "menuItems" | "menuLabel" | "menuTestId" | "onMenuOpen">;

/** The whole frame of a form that saves itself: the panel with its badge, failure notice and vault card. */
export function EntityFormPanel<Entity extends FormEntity>(props: EntityFormPanelProps<Entity>) {
  const { form } = props;
  const retry = () => form.saveFormInstantly().catch(ignoreFailure);
  return (
    <InsideEntityProvider value={form.editableEntity}>
      <FormPanel
        {...props}
        badge={<SavingStatusBadge status={form.savingStatus} />}
        notice={form.hasSaveFailed && <SaveFailure onRetry={retry} isViewOnly={form.isDisabled} />}
      >
        <VaultFormCard {...vaultFieldOf(props)} />
        {props.children}
      </FormPanel>
    </InsideEntityProvider>
  );
}

interface EntitySubFormProps<Entity extends FormEntity> extends PanelProps<Entity> {
  onSaved: (entity: Entity) => unknown;
}

/** What the button of such a form does. */
export async function saveSubForm<Entity extends FormEntity>(
  form: EntityForm<Entity>,
  onSaved: (entity: Entity) => unknown,
): Promise<void> {
  const saved = await form.saveFormInstantly().catch(ignoreFailure);
  if (saved) await onSaved(saved);
}

/** The whole frame of a form that opens over another one and is saved by its button. */
export function EntitySubForm<Entity extends FormEntity>(props: EntitySubFormProps<Entity>) {
  const { form, title, onClose, onSaved, footer } = props;
  useEffect(() => {
    if (form.wasRemoved) onClose();
  }, [form.wasRemoved]);
  const heading = (
    <>
      <FormBackButton onClick={() => onClose()} />
      <HeaderTitle title={title}>
        <VaultFormControl {...vaultFieldOf(props)} />
      </HeaderTitle>
    </>
  );
  const saveButton = (
    <FormSaveButton
      type="button"
      disabled={!form.isValid || form.isDisabled}
      progress={form.savingStatus === "saving"}
      onClick={() => saveSubForm(form, onSaved)}
    />
  );
  return (
    <InsideEntityProvider value={form.editableEntity}>
      <FormStage>
        <Form aria-label={title} onEsc={() => onClose()}>
          <FormHeader showBorder left={heading} right={saveButton} />
          {form.hasSaveFailed && <SaveFailure isViewOnly={form.isDisabled} />}
          <FormContent>{props.children}</FormContent>
          {footer && <FormFooter>{footer}</FormFooter>}
        </Form>
      </FormStage>
    </InsideEntityProvider>
  );
}
