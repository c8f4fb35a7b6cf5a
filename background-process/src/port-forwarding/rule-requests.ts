import { call } from "typed-redux-saga";
import {
  deletePortForwardingRules,
  duplicatePortForwardingRules,
  savePortForwardingRule,
  savePortForwardingRuleInteraction,
} from "#shared/actions/entities.ts";
import { serveRequests, type Workflow } from "#shared/actions/requests.ts";
import { SafeToLogError } from "#shared/errors.ts";
import { PortForwardingRule } from "#shared/records/port-forwarding-rule.ts";
import { toPlainFailure } from "../plain-failure.ts";
import { CopyLabels } from "../records/copy-labels.ts";
import { serveRecordRequests } from "../records/serve-record-requests.ts";
import { serveRecordSaves } from "../records/serve-record-saves.ts";
import type { Store } from "../storage/store.ts";

/** Serves the requests that change port forwarding rules. */
export function* serveRuleRequests(store: Store): Workflow {
  yield* serveRecordSaves(store, savePortForwardingRule, {
    RecordClass: PortForwardingRule,
    recordOf: (rule) => rule,
    getStored: (reference) => store.getPortForwardingRule(reference),
    *save(rule): Workflow<PortForwardingRule> {
      yield* call(() =>
        store.changeRecords(() => {
          if (!store.hostsRepository.getModel(rule.host))
            throw new SafeToLogError("The rule's host is not stored");
          store.pfRulesRepository.save(rule);
        }),
      );
      return store.getPortForwardingRule(rule) ?? rule;
    },
  });

  yield* serveRecordRequests(store, duplicatePortForwardingRules, (references) =>
    store.changeRecords(() => {
      const labels = new CopyLabels(store);
      for (const copy of references.flatMap((reference) => store.getPortForwardingRule(reference) ?? [])) {
        copy.prepareForDuplicate();
        labels.relabel(copy);
        store.pfRulesRepository.save(copy);
      }
    }),
  );

  yield* serveRecordRequests(store, deletePortForwardingRules, async (rules) => {
    await store.deletePortForwardingRule(...rules);
    for (const { local_id } of rules) store.historyRepository.deletePfInteraction(local_id!);
  });

  // When a rule was last used is known to this device only, so there is nothing to sync.
  yield* serveRequests(
    savePortForwardingRuleInteraction,
    async ({ localId, date }) => store.historyRepository.setPfInteraction(localId, date),
    toPlainFailure,
  );
}
