import {
  saveGroup,
  saveHost,
  savePortForwardingRule,
  setHardwareKeys,
  setIdentity,
  setSnippet,
  setSnippetsPackage,
  setSshKey,
} from "#shared/actions/entities.ts";
import { type FormEdit, withFormEdit } from "#shared/actions/form-edit.ts";
import { dispatchRequest, type WorkflowRunner } from "#shared/actions/requests.ts";
import { Group } from "#shared/records/group.ts";
import { GroupWithChildren } from "#shared/records/group-with-children.ts";
import { HardwareKey } from "#shared/records/hardware-key.ts";
import { Host } from "#shared/records/host.ts";
import { Identity } from "#shared/records/identity.ts";
import { PortForwardingRule } from "#shared/records/port-forwarding-rule.ts";
import { PreviewKey } from "#shared/records/preview-key.ts";
import { Snippet } from "#shared/records/snippet.ts";
import { SnippetsPackage } from "#shared/records/snippets-package.ts";
import { SshKey } from "#shared/records/ssh-key.ts";
import type { FormEntity } from "./saving/stored-records.ts";

interface FormTypeRow<Entity> {
  entityClass: new (fields: object) => Entity;
  /** Sends the record to the background process and gives the stored copy. */
  save?(runner: WorkflowRunner, entity: Entity, edit?: FormEdit): Promise<object>;
  /** The request carries the edit, and the background process serves it with `serveRecordSaves`. */
  savesEdits?: boolean;
  /** Makes the record of the form's card in the grid, where it is not simply one of `entityClass`. */
  toCard?(preview: object): Entity;
}

const row = <Entity extends FormEntity>(description: FormTypeRow<Entity>) => description;

function withoutEmptyIdentities<Entity extends Host | Group>(entity: Entity): Entity {
  entity.stripEmptyIdentities();
  return entity;
}

/** By form type: what it edits, how that is stored, and what the grid shows of it. A new form adds its row. */
export const formTypes = {
  host: row({
    entityClass: Host,
    savesEdits: true,
    save: (runner, host, edit) =>
      dispatchRequest(runner, withFormEdit(saveHost, edit), {
        host: withoutEmptyIdentities(host.clone({ address: host.address.trim() })),
      }),
  }),
  group: row<Group>({
    entityClass: Group,
    savesEdits: true,
    save: (runner, group, edit) =>
      dispatchRequest(runner, withFormEdit(saveGroup, edit), withoutEmptyIdentities(group)),
    toCard: (preview) => new GroupWithChildren(preview),
  }),
  key: row({
    entityClass: SshKey,
    savesEdits: true,
    save: (runner, entity, edit) => dispatchRequest(runner, withFormEdit(setSshKey, edit), { entity }),
  }),
  sep: row({
    entityClass: HardwareKey,
    save: async (runner, key) => (await dispatchRequest(runner, setHardwareKeys, [key]))[0]!,
  }),
  keygen: row({ entityClass: PreviewKey }),
  fidoKeygen: row({ entityClass: PreviewKey }),
  sepKeygen: row({ entityClass: HardwareKey }),
  identity: row({
    entityClass: Identity,
    savesEdits: true,
    save: (runner, identity, edit) => dispatchRequest(runner, withFormEdit(setIdentity, edit), identity),
    toCard: (preview) => new Identity({ ...preview, is_visible: true }),
  }),
  portForwarding: row({
    entityClass: PortForwardingRule,
    savesEdits: true,
    save: (runner, rule, edit) => dispatchRequest(runner, withFormEdit(savePortForwardingRule, edit), rule),
  }),
  snippet: row({
    entityClass: Snippet,
    savesEdits: true,
    save: (runner, snippet, edit) => dispatchRequest(runner, withFormEdit(setSnippet, edit), snippet),
  }),
  snippetsPackage: row({
    entityClass: SnippetsPackage,
    savesEdits: true,
    save: (runner, snippetsPackage, edit) =>
      dispatchRequest(runner, withFormEdit(setSnippetsPackage, edit), snippetsPackage),
  }),
};

export const findFormType = (formType: string | undefined): FormTypeRow<FormEntity> | undefined =>
  (formTypes as object as Record<string, FormTypeRow<FormEntity>>)[formType ?? ""];

const among =
  (...types: string[]) =>
  (formType: string | undefined) =>
    types.includes(formType ?? "");

const canSaveForm = among("snippetsPackage", "snippet", "key", "identity", "sep", "host", "group");
/** These make a key instead of storing edits. */
export const isGenerationForm = among("fidoKeygen", "keygen", "sepKeygen");
const isOtherSliderForm = among("historyCommands", "keyExport");
/** The forms that the window's state knows of. All others keep their state in their component. */
export const isSliderFormType = (formType: string | undefined): boolean =>
  canSaveForm(formType) || isGenerationForm(formType) || isOtherSliderForm(formType);

/** The record that a grid shows for a form's values. */
export function buildPreviewEntity(formType: string | undefined, preview: object): FormEntity | undefined {
  const type = findFormType(formType);
  return type && (type.toCard?.(preview) ?? new type.entityClass(preview));
}
