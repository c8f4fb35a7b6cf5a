import { useCallback, useEffect, useMemo, useRef, useState } from "react";
import { useSelector } from "react-redux";
import { logout } from "#shared/actions/account.ts";
import { parseLocalPath } from "#shared/records/local-path.ts";
import type { UiState } from "../../app/window/create-store-for-ui.ts";
import { closeSlider, openSlider, sliderRouteSelector } from "../../base/window/slider.ts";
import { listenToActions } from "../../kit/hooks/listen-to-actions.ts";
import type { EntitiesLayoutHandle } from "../../lists/index.ts";
import { isSliderFormType } from "../form-types.ts";
import type { FormEntity } from "../saving/stored-records.ts";
import { useWindowStore } from "../saving/use-window-store.ts";
import { copyRecord } from "./copy-record.ts";
import {
  currentEntityByPreviewSelector,
  generateEntityLocalPath,
  getSliderFormPreviewEntity,
  previewByPageSelectors,
} from "./form-preview-selectors.ts";
import { closeForm, type EntityVault, openEditForm, type SliderPage } from "./form-preview-state.ts";
import { type LeavableForm, leaveForm } from "./leave-form.ts";
import { findOpenForm } from "./open-forms.ts";

/** A form that keeps its state in the page, as the save-form hooks give it. */
interface OwnStateForm extends LeavableForm {
  editableEntity: FormEntity;
  resetForm(): void;
  wasRemoved?: boolean;
  /** A rejection keeps the panel open. */
  onBeforeFormClose?(): Promise<unknown>;
  disableDiscardChangesConfirmation?: boolean;
}

interface ControllerInputs<Entity> {
  sliderPage: SliderPage;
  /** For a page with `forms`, whose hooks need the record before the controller runs. */
  setEditableEntity?: (entity: Entity | undefined) => void;
  forms?: readonly { type: string; form: OwnStateForm }[];
}

interface OpenSliderRequest<Entity, Options> {
  formType: string;
  /** A stored record, or the starting values of a new one. */
  entity?: Entity;
  /** Starting values that are no record, such as the choices of a generation form. */
  preview?: object;
  entityVault?: EntityVault;
  options?: Options;
  withoutDiscardConfirmation?: boolean;
  formId?: string;
}

export type PageSliderFormController<Entity extends FormEntity = FormEntity, Options = unknown> = ReturnType<
  typeof usePageSliderFormController<Entity, Options>
>;

/**
 * Opens, switches and closes the panel of a page without losing what was typed. It renders anew when a record is
 * opened or first saved, never for a keystroke in a `useCommonForm`.
 */
export function usePageSliderFormController<Entity extends FormEntity = FormEntity, Options = unknown>(
  inputs: ControllerInputs<Entity>,
) {
  const { sliderPage: page, forms } = inputs;
  const { store, runner } = useWindowStore();
  const selectors = previewByPageSelectors[page];
  const formType = useSelector((state: UiState) => sliderRouteSelector(state, page));
  const rootFormId = useSelector(selectors.rootFormId);
  const rootFormLocalPath = useSelector(selectors.rootFormLocalPath);
  const [isSliderOpened, setOpened] = useState(false);
  const [isSliderAnimationInProgress, setIsSliderAnimationInProgress] = useState(false);
  const [opening, setOpening] = useState<OpenSliderRequest<Entity, Options>>();
  const entitiesLayoutRef = useRef<EntitiesLayoutHandle>(null);
  const currentForm = forms?.find(({ type }) => type === formType)?.form;

  const latest = useRef({ ...inputs, currentForm });
  latest.current = { ...inputs, currentForm };

  const operations = useMemo(() => {
    let isOpen = false;
    let leaving: Promise<boolean> | undefined;
    let newestWish: object | undefined;
    const resetSelection = () => entitiesLayoutRef.current?.resetSelection();
    const show = (opened: boolean) => {
      if (isOpen !== opened) setIsSliderAnimationInProgress(true);
      isOpen = opened;
      setOpened(opened);
    };

    const findAutosavingForm = () => {
      const saver = findOpenForm(selectors.rootFormId(store.getState()));
      return saver?.rules.isAutosave ? saver : undefined;
    };

    /** Ends the open form. What it has not saved by now is dropped. */
    const endForm = (entity: Entity | undefined) => {
      for (const { form } of latest.current.forms ?? []) form.resetForm();
      // Always another object, or a form that was just reset would not take the same record again.
      latest.current.setEditableEntity?.(entity && copyRecord(entity));
    };

    /** Runs `next` once the open form may be left. Of several wishes during one save, the last one counts. */
    async function leaveThen(next: () => void, withoutDiscardConfirmation?: boolean): Promise<boolean> {
      const wish = {};
      newestWish = wish;
      const { currentForm } = latest.current;
      const form = currentForm ?? findAutosavingForm();
      if (isOpen && form?.hasUnsavedChanges) {
        leaving ??= leaveForm(
          form,
          withoutDiscardConfirmation || currentForm?.disableDiscardChangesConfirmation,
        ).then((outcome) => {
          leaving = undefined;
          if (outcome !== "leave") resetSelection();
          return outcome === "leave";
        });
        if (!(await leaving) || newestWish !== wish) return false;
      }
      next();
      return true;
    }

    function isShown({ entity, formType }: OpenSliderRequest<Entity, Options>): boolean {
      const state = store.getState();
      const shown = latest.current.currentForm?.editableEntity ?? currentEntityByPreviewSelector(state, page);
      const isSameRecord =
        typeof entity?.local_id === "number" &&
        entity.local_id === shown?.local_id &&
        entity.entityName === shown.entityName;
      return isOpen && isSameRecord && formType === sliderRouteSelector(state, page);
    }

    function open(request: OpenSliderRequest<Entity, Options>): void {
      const { entity, formType, entityVault, formId = crypto.randomUUID() } = request;
      const isStored = typeof entity?.local_id === "number";
      const isFirst = !isOpen;
      endForm(entity);
      setOpening(request);
      show(true);
      if (isSliderFormType(formType)) {
        const entityLocalPath = generateEntityLocalPath(entity, formType);
        const preview = isStored ? undefined : structuredClone({ ...entity, ...request.preview });
        store.dispatch(openEditForm({ page, formType, formId, entityLocalPath, preview, entityVault }));
      } else {
        store.dispatch(closeForm({ page }));
      }
      store.dispatch(openSlider({ page, route: formType }));
      if (isFirst || !isStored) resetSelection();
    }

    return {
      /** Tells whether the panel shows the record now. */
      async onOpenSlider(request: OpenSliderRequest<Entity, Options>): Promise<boolean> {
        if (!isShown(request)) return leaveThen(() => open(request), request.withoutDiscardConfirmation);
        newestWish = undefined;
        return true;
      },
      /** Tells whether the panel is closed now; it stays open on changes that were neither saved nor discarded. */
      async onCloseSlider(): Promise<boolean> {
        if (!isOpen) return true;
        const { currentForm } = latest.current;
        try {
          if (currentForm?.onBeforeFormClose) await currentForm.onBeforeFormClose();
        } catch {
          return false;
        }
        return leaveThen(() => {
          findAutosavingForm()?.discard();
          show(false);
        });
      },
      /** Stores what the open form is still waiting to store. The form itself reports a failure. */
      async saveOpenForm(): Promise<void> {
        const form = findAutosavingForm();
        if (form?.hasUnsavedChanges) await form.saveFormInstantly().catch(() => {});
      },
      /** Closes the panel at once, without saving. */
      resetSlider(): void {
        newestWish = undefined;
        isOpen = false;
        endForm(undefined);
        setOpening(undefined);
        setOpened(false);
        store.dispatch(closeSlider(page));
        store.dispatch(closeForm({ page }));
      },
    };
  }, [store, page, selectors]);
  const { resetSlider } = operations;

  const isRootStored = parseLocalPath(rootFormLocalPath).localId !== null;
  const isRootGone = useSelector(
    (state: UiState) =>
      isRootStored && !currentEntityByPreviewSelector(state, page) && !findOpenForm(rootFormId)?.isMoving,
  );
  const isGone = currentForm ? currentForm.wasRemoved : isRootGone;
  useEffect(() => {
    if (isGone) resetSlider();
  }, [isGone, resetSlider]);
  useEffect(() => listenToActions(runner, logout.success.type, resetSlider), [runner, resetSlider]);

  const ownEntity = currentForm?.editableEntity;
  const forcedSelectedItem = useMemo(() => {
    if (ownEntity || !rootFormId) return ownEntity as Entity | undefined;
    const state = store.getState();
    return (currentEntityByPreviewSelector(state, page) ??
      getSliderFormPreviewEntity(rootFormLocalPath, selectors.rootFormPreview(state), formType)) as
      | Entity
      | undefined;
  }, [store, page, selectors, ownEntity, rootFormId, rootFormLocalPath, formType]);

  const isNew = ownEntity ? ownEntity.local_id === null : rootFormId !== undefined && !isRootStored;
  // The card comes once the panel is in place, and stays while it slides out.
  const isPanelInPlace = isSliderOpened !== isSliderAnimationInProgress;

  /** With a `useCommonForm` the list stays as it is: the open record's cell reads the preview itself. */
  const filterEntitiesWithPreview = useCallback(
    <Kind extends FormEntity>(list: Kind[], type: string): Kind[] =>
      type === formType && typeof ownEntity?.local_id === "number"
        ? list.map((each) => (each.local_id === ownEntity.local_id ? (ownEntity as Kind) : each))
        : list,
    [formType, ownEntity],
  );

  return {
    ...operations,
    sliderPage: page,
    formType,
    rootFormId,
    currentForm,
    editableEntity: opening?.entity,
    sliderOptions: opening?.options,
    isSliderOpened,
    setIsSliderAnimationInProgress,
    entitiesLayoutRef,
    /** For the grid beside the panel. */
    layoutProps: {
      editingOnClickMode: isSliderOpened,
      disableLayoutAutoFocus: isSliderOpened,
      disableLayoutResize: isSliderAnimationInProgress,
    },
    /** The open record, for the grid to keep selected; a new one is also the record of its card. */
    forcedSelectedItem,
    filterEntitiesWithPreview,
    shouldShowNewEntityPreview: ({ type }: { type: string }) => isPanelInPlace && type === formType && isNew,
  };
}
