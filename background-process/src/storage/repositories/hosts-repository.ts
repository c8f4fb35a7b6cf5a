import type { HostFields } from "#shared/records/host.ts";
import { EntityRepository } from "./entity-repository.ts";

export class HostsRepository extends EntityRepository<HostFields> {}
