import { useMemo } from "react";
import { useSelector } from "react-redux";
import { parseLocalPath } from "#shared/records/local-path.ts";
import type { UiState } from "../../app/window/create-store-for-ui.ts";
import { findFormType } from "../form-types.ts";
import { copyRecord } from "./copy-record.ts";
import { previewByPageSelectors } from "./form-preview-selectors.ts";
import type { SliderPage } from "./form-preview-state.ts";

/** A record with what is typed into its open form. Only its own cell calls this, so that a keystroke redraws no other. */
export function usePreviewedEntity<Entity extends { local_id: number | null }>(
  page: SliderPage,
  stored: Entity,
): Entity {
  const { rootFormType, rootFormLocalPath, rootFormPreview } = previewByPageSelectors[page];
  const formType = useSelector(rootFormType);
  const preview = useSelector((state: UiState) =>
    parseLocalPath(rootFormLocalPath(state)).localId === stored.local_id ? rootFormPreview(state) : undefined,
  );
  return useMemo(() => {
    const type = findFormType(formType);
    if (!preview || !type) return stored;
    // Laid over a copy of the stored record, which knows more than a form does: a group's children, for one.
    return copyRecord(stored, new type.entityClass(preview));
  }, [formType, preview, stored]);
}
