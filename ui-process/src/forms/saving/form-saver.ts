import type { FormEdit } from "#shared/actions/form-edit.ts";
import { hasEdits, mergeEdits } from "#shared/records/merge-edits.ts";
import { ViewState } from "../../base/events/view-state.ts";
import type { FormEntity } from "./stored-records.ts";

/** The badge says "saving" this long after the last change. */
const EDITING_DELAY_MS = 1500;
/** The save leaves this much later still. */
const SAVING_DELAY_MS = 500;

export type SavingStatus = "editing" | "saving" | "saved";

export interface FormRules<Entity> {
  EntityClass: new (fields: object) => Entity;
  /** Stores the record and gives the stored copy. Without it, the form only hands its record back. */
  saveEntity?: (entity: Entity, edit: FormEdit) => Promise<object>;
  /** `saveEntity` passes the edit on, so a second save without an id does not make a second record. */
  savesEdits?: boolean;
  isAutosave: boolean;
  getIsValidForSaving: (entity: Entity) => boolean;
  /** Completes a new record when it is saved on request. */
  prefill?: (entity: Entity) => Entity;
  /** Checks a change; a rejection undoes it. */
  onConfirmUpdateForm?: (next: Entity, previous: Entity) => Promise<unknown>;
  /** Called once, after the first save of a new record. */
  onNewEntityCreated?: (savedEntity: Entity, originalEntity: Entity) => void;
}

/** What a saver needs to know of the stored records. */
interface StoredRecords<Entity> {
  getStored(entity: Entity): object | undefined;
  /** The edited values without the references that have become invalid. */
  repair(edited: Entity, base: Entity): object;
  /** As much of the edited record as the user may store by now; nothing if that is no change. */
  getSavable(entity: Entity): object | undefined;
}

interface FormState<Entity> {
  editableEntity: Entity;
  /** The stored copy on which the edits are made, or what a new record started from. */
  baseEntity: Entity;
  savingStatus?: SavingStatus;
  /** A change was accepted since the form opened. */
  isDirty: boolean;
  hasSaveFailed: boolean;
  /** The stored record was deleted while the form was open. */
  wasRemoved: boolean;
  /** The required fields that are marked while they are empty, which tells why the changes are not being saved. */
  markedFields: ReadonlySet<string> | "all";
}

/** Holds the edits of one open form and stores them: one save at a time, and once for a burst of typing. */
export class FormSaver<Entity extends FormEntity> {
  /** The hook that owns the saver keeps them current. */
  rules: FormRules<Entity>;
  #formId = crypto.randomUUID();
  #records: StoredRecords<Entity>;
  readonly state: ViewState<FormState<Entity>>;
  #lastStored: object | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #running: Promise<Entity> | undefined;
  #lastSent: Entity | undefined;
  #outcome: PromiseWithResolvers<Entity | undefined> | undefined;
  #isDiscarded = false;
  #isMoving = false;

  constructor(initial: object, rules: FormRules<Entity>, records: StoredRecords<Entity>) {
    this.rules = rules;
    this.#records = records;
    const entity = this.#build(initial);
    this.state = new ViewState({
      editableEntity: entity,
      baseEntity: entity,
      isDirty: false,
      hasSaveFailed: false,
      wasRemoved: false,
      markedFields: new Set(),
    });
  }

  get isValid(): boolean {
    return this.rules.getIsValidForSaving(this.#prefilled());
  }

  get hasUnsavedChanges(): boolean {
    return !this.#isDiscarded && (this.#running !== undefined || this.#hasEdits());
  }

  get hasSaveFailed(): boolean {
    return this.state.get().hasSaveFailed;
  }

  /** Whether what was typed is stored only by the user's doing: by the rest of the required fields, or by Save. */
  get needsUser(): boolean {
    const { saveEntity, isAutosave } = this.rules;
    return saveEntity !== undefined && this.hasUnsavedChanges && !(isAutosave && this.isValid);
  }

  /** Meanwhile the stored record may be missing, because another one is taking its place. */
  get isMoving(): boolean {
    return this.#isMoving;
  }

  /** Makes the given values the edited record. An autosaving form stores it once the user pauses. */
  async applyFormChanges(values: object): Promise<void> {
    const previous = this.state.get().editableEntity;
    const next = this.#build(values);
    const { onConfirmUpdateForm } = this.rules;
    if (onConfirmUpdateForm) {
      this.#stopWaiting();
      this.state.change({ editableEntity: next });
      try {
        await onConfirmUpdateForm(next, previous);
      } catch {
        this.state.change({ editableEntity: this.#rebase(next, previous) });
        if (this.#hasEdits()) this.#waitThenSave();
        return;
      }
    }
    this.state.change({
      ...(!onConfirmUpdateForm && { editableEntity: next }),
      isDirty: true,
      savingStatus: this.rules.isAutosave ? "editing" : undefined,
    });
    this.#waitThenSave();
  }

  /** From now on a required field is marked while it is empty: the one that the user has left, or each of them. */
  markIfEmpty(name?: string): void {
    const { markedFields } = this.state.get();
    if (markedFields === "all" || (name && markedFields.has(name))) return;
    this.state.change({ markedFields: name ? new Set(markedFields).add(name) : "all" });
  }

  /** Takes values that the user did not type, such as another vault for a new record. Nothing is saved for them. */
  presetFields(fields: object): void {
    const { editableEntity, baseEntity } = this.state.get();
    this.state.change({
      editableEntity: this.#build({ ...editableEntity, ...fields }),
      ...(baseEntity.local_id === null && { baseEntity: this.#build({ ...baseEntity, ...fields }) }),
    });
  }

  /** Settles when the waiting autosave has ended: with the stored record, or with nothing if none was stored. */
  whenSaved(): Promise<Entity | undefined> {
    if (this.#timer === undefined && !this.#running) return Promise.resolve(undefined);
    this.#outcome ??= Promise.withResolvers();
    return this.#outcome.promise;
  }

  /**
   * Stores the newest values now. Gives nothing for a form that is not valid, and for a second press of Save while
   * the first is under way; rejects when the save fails.
   */
  async saveFormInstantly(): Promise<Entity | undefined> {
    if (!this.rules.saveEntity) return this.isValid ? this.#prefilled() : undefined;
    if (this.#running && !this.rules.isAutosave) return undefined;
    while (true) {
      while (this.#running) await this.#running.catch(() => {});
      this.#stopWaiting();
      const saved = await this.#save(() => this.#prefilled());
      // What was typed during the save must be stored too before a form may be left.
      const { hasSaveFailed } = this.state.get();
      if (!saved || !this.rules.isAutosave || !this.hasUnsavedChanges || hasSaveFailed) return saved;
    }
  }

  /**
   * Stores what was typed and then lets `move` take the record to another vault. The form goes on with the record that
   * it gives, which may have another id. What is typed meanwhile is stored afterwards.
   */
  async moveRecord(move: (entity: Entity) => Promise<Pick<Entity, "local_id"> | undefined>): Promise<void> {
    const sent = await this.saveFormInstantly();
    if (!sent) return;
    this.#lastSent = sent;
    this.#isMoving = true;
    this.#running = move(sent).then((moved) =>
      this.#build({ ...sent, local_id: moved?.local_id ?? sent.local_id }),
    );
    let moved: Entity;
    try {
      moved = await this.#running;
    } finally {
      this.#running = undefined;
      this.#isMoving = false;
    }
    this.#takeAnswer(sent, moved);
  }

  /** Skips the wait of an autosave, for a form that goes out of sight. */
  flush(): void {
    if (this.rules.isAutosave && this.hasUnsavedChanges) this.saveFormInstantly().catch(() => {});
  }

  /** The same for a page that will not live to hear the answer to a running save. */
  flushBeforeUnload(): void {
    const { editableEntity: entity } = this.state.get();
    if (!this.#running) return void this.flush();
    const { isAutosave, savesEdits } = this.rules;
    const canOvertake = isAutosave && (entity.local_id !== null || savesEdits) && this.isValid;
    // The running save is stored first, so only what was typed since then is an edit.
    const savable = canOvertake && !this.#isDiscarded && this.#records.getSavable(entity);
    if (savable) this.#send(this.#build(savable), this.#lastSent!).catch(() => {});
  }

  /** Ends the form: nothing more is stored. */
  discard(): void {
    this.#isDiscarded = true;
    this.#stopWaiting();
    this.#answer(undefined);
  }

  /** Call this whenever the stored records may have changed. */
  followStoredCopy(): void {
    const { baseEntity } = this.state.get();
    // During a save, a copy may be older than what was sent. The end of the save looks again.
    if (this.#running || this.#isDiscarded || baseEntity.local_id === null) return;
    const stored = this.#records.getStored(baseEntity);
    if (stored && stored === this.#lastStored) return;
    this.#lastStored = stored;
    if (!stored) {
      // Saving would make the record anew.
      this.discard();
      this.state.change({ wasRemoved: true, savingStatus: undefined });
      return;
    }
    const base = this.#build(stored);
    const editableEntity = this.#build(this.#records.repair(this.#rebase(baseEntity, base), base));
    this.state.change({ baseEntity: base, editableEntity });
  }

  #waitThenSave(): void {
    this.#stopWaiting();
    if (!this.rules.isAutosave || this.#isDiscarded) return;
    if (!this.rules.getIsValidForSaving(this.state.get().editableEntity)) return void this.#answer(undefined);
    this.#timer = setTimeout(() => {
      this.#timer = setTimeout(() => void this.#autosave(), SAVING_DELAY_MS);
      this.state.change({ savingStatus: "saving" });
    }, EDITING_DELAY_MS);
  }

  async #autosave(): Promise<void> {
    const timer = this.#timer;
    while (this.#running) await this.#running.catch(() => {});
    // A newer change has begun a wait of its own, or somebody has saved on request.
    if (this.#timer !== timer) return;
    this.#timer = undefined;
    await this.#save(() => this.state.get().editableEntity).catch(() => {});
  }

  async #save(getEntity: () => Entity): Promise<Entity | undefined> {
    if (this.#isDiscarded) return undefined;
    const { baseEntity: base, savingStatus } = this.state.get();
    const edited = this.#build(this.#records.repair(this.#rebase(base, base), base));
    this.state.change({ editableEntity: edited });
    const entity = getEntity();
    if (!this.rules.getIsValidForSaving(entity)) {
      if (savingStatus === "saving") this.state.change({ savingStatus: "editing" });
      return this.#answer(undefined);
    }
    if (this.rules.isAutosave && base.local_id !== null && !this.#hasEdits()) {
      this.state.change({ savingStatus: savingStatus && "saved", hasSaveFailed: false });
      return this.#answer(edited);
    }

    const savable = this.#records.getSavable(entity);
    // Rights can have gone since the form was opened. What may still be stored must not wait for the rest.
    const isPart = savable !== undefined && savable !== entity;
    const sent = isPart ? this.#build(savable) : entity;
    const leavesRest = isPart && hasEdits(sent, entity);
    this.#lastSent = sent;
    this.#running = savable
      ? this.#send(sent, base)
      : Promise.reject(new Error("The user may not change this vault"));
    this.state.change({ savingStatus: "saving" });
    let saved: Entity;
    try {
      saved = await this.#running;
    } catch (error) {
      this.#running = undefined;
      this.state.change({ savingStatus: "editing", hasSaveFailed: true });
      this.#answer(undefined);
      this.followStoredCopy();
      throw error;
    }
    this.#running = undefined;
    this.#takeAnswer(leavesRest ? sent : edited, saved);
    if (leavesRest) this.state.change({ hasSaveFailed: true });
    if (entity.local_id === null) this.rules.onNewEntityCreated?.(saved, entity);
    return saved;
  }

  async #send(entity: Entity, base: Entity): Promise<Entity> {
    // A copy, since saving may tidy the record in place.
    const saved = await this.rules.saveEntity!(this.#build(entity), { formId: this.#formId, base });
    return this.#build(saved);
  }

  /** The form gets the ids of the stored record, and keeps whatever was typed since `sent` left. */
  #takeAnswer(sent: Entity, saved: Entity): void {
    const editableEntity = this.#rebase(sent, saved);
    const isAhead = hasEdits(saved, editableEntity);
    const { savingStatus } = this.state.get();
    const statusIfAhead = this.#timer === undefined ? "editing" : savingStatus;
    this.state.change({
      editableEntity,
      baseEntity: saved,
      hasSaveFailed: false,
      savingStatus: isAhead ? statusIfAhead : "saved",
    });
    if (this.#timer === undefined) this.#answer(saved);
    this.#lastStored = undefined;
    this.followStoredCopy();
  }

  #rebase(base: Entity, stored: Entity): Entity {
    return this.#build(mergeEdits(base, this.state.get().editableEntity, stored));
  }

  #prefilled(): Entity {
    const { editableEntity: entity } = this.state.get();
    return (entity.local_id === null && this.rules.prefill?.(this.#build(entity))) || entity;
  }

  #hasEdits(): boolean {
    return hasEdits(this.state.get().baseEntity, this.state.get().editableEntity);
  }

  #build(values: object): Entity {
    return new this.rules.EntityClass(values);
  }

  #stopWaiting(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }

  #answer(entity: Entity | undefined): Entity | undefined {
    this.#outcome?.resolve(entity);
    this.#outcome = undefined;
    return entity;
  }
}
