import type { SessionLogDecision } from "#shared/service-protocol/messages.ts";

/** By connection id: whether its session log is kept. The question and the decision may come in either order. */
const pendingDecisions = new Map<number | string, PromiseWithResolvers<SessionLogDecision>>();

function getOrCreateDecision(id: number | string): PromiseWithResolvers<SessionLogDecision> {
  const decision = pendingDecisions.get(id) ?? Promise.withResolvers<SessionLogDecision>();
  pendingDecisions.set(id, decision);
  return decision;
}

export const sessionLogSignals = {
  settle: (id: number | string, decision: SessionLogDecision) => getOrCreateDecision(id).resolve(decision),
  wait: (id: number | string) => getOrCreateDecision(id).promise,
  forget: (id: number | string) => void pendingDecisions.delete(id),
};
