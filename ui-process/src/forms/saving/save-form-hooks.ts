import { useCallback, useEffect, useRef, useState } from "react";
import { deepEqual } from "#shared/deep-equal.ts";
import type { Init } from "#shared/records/base-entity.ts";
import type { FormRules } from "./form-saver.ts";
import type { FormEntity } from "./stored-records.ts";
import { type EntityForm, useEntityForm } from "./use-entity-form.ts";
import { useWindowStore } from "./use-window-store.ts";
import { connectSaver, createSaver } from "./window-saver.ts";

interface SaveFormOptions<Entity> extends Omit<FormRules<Entity>, "isAutosave"> {
  /** The record to edit. Given another one, the form starts over. */
  entity?: Entity | null;
  /** The values of a blank record. */
  defaultClassInit?: Init<Entity>;
}

/** A form that keeps its state in its component. */
export interface SaveForm<Entity extends FormEntity> extends EntityForm<Entity> {
  /** The record as it was given, or a blank one. */
  originalEntity: Entity;
  /** The form was opened on a new record and has stored it. */
  isDraftMode: boolean;
  /** Drops the edits and leaves a blank record. */
  resetForm: () => void;
}

export type SaveFormHook = <Entity extends FormEntity>(options: SaveFormOptions<Entity>) => SaveForm<Entity>;

/** Stores the record by itself, two seconds after the last change. */
export const useAutosaveEntityForm: SaveFormHook = (options) => useSaveForm({ ...options, isAutosave: true });

/** Stores the record on request only. */
export const useManualSaveForm: SaveFormHook = (options) => useSaveForm({ ...options, isAutosave: false });

/** Stores nothing: saving hands the finished record back. */
export const useLocalEntityForm: SaveFormHook = (options) =>
  useSaveForm({ ...options, isAutosave: false, saveEntity: undefined });

/** The saver follows the stored copy by itself, so a newer copy of the same record is not another record. */
const isSameRecord = (a?: FormEntity | null, b?: FormEntity | null) =>
  typeof a?.local_id === "number" ? a.local_id === b?.local_id : deepEqual(a, b);

function useSaveForm<Entity extends FormEntity>({
  entity,
  defaultClassInit = {},
  ...rules
}: SaveFormOptions<Entity> & FormRules<Entity>): SaveForm<Entity> {
  const windowStore = useWindowStore();
  const open = (isBlank: boolean) => {
    const saver = createSaver(windowStore, (!isBlank && entity) || defaultClassInit, rules);
    return { saver, given: entity, isBlank, originalEntity: saver.state.get().baseEntity };
  };
  const [session, setSession] = useState(() => open(false));
  const { saver, given, isBlank, originalEntity } = session;
  if (entity !== given && (isBlank || !isSameRecord(entity, given))) setSession(open(false));
  // The saver of the record that is being left keeps that record's rules for its last save.
  else saver.rules = rules;

  useEffect(() => {
    if (!saver.rules.saveEntity) return;
    const disconnect = connectSaver(windowStore, saver);
    return () => {
      disconnect();
      saver.flush();
    };
  }, [windowStore, saver]);

  const latest = useRef({ open, saver });
  latest.current = { open, saver };
  const resetForm = useCallback(() => {
    latest.current.saver.discard();
    setSession(latest.current.open(true));
  }, []);

  const form = useEntityForm(saver);
  const isDraftMode = originalEntity.local_id === null && form.baseEntity.local_id !== null;
  return { ...form, originalEntity, isDraftMode, resetForm };
}
