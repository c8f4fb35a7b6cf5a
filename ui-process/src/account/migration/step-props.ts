import type { RequestFamily } from "#shared/actions/create-request.ts";
import type { MigrationContext, MigrationEvent } from "./migration-machine.ts";

/** What the wizard gives each of its steps. */
export interface StepProps {
  context: MigrationContext;
  send(event: MigrationEvent): void;
  ask<Payload, Answer>(family: RequestFamily<Payload, Answer>, payload: NoInfer<Payload>): Promise<Answer>;
  /** Some window is working. */
  isSubmitting: boolean;
  /** Does the work, unless the account turns out to be migrated already. Meanwhile the other windows are covered. */
  unlessMigrated(work: () => Promise<unknown>): Promise<void>;
}
