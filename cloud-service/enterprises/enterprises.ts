/*
 * Decides which enterprise an account belongs to and lets its people create, find and join
 * departments. Membership is not stored: of derives it at each call from the confirmed address and
 * the current team, and require turns its absence into a refusal. The public operations go through
 * require first, then read departments through one shared query. Departments are rows of the teams
 * table with an enterprise id, so creating and joining is left to Teams, and the default key to
 * Vaults.
 */
import type {
  EnterpriseDepartment,
  EnterpriseLocation,
  EnterpriseRecord,
  NewDepartment,
  UsageStatistics,
} from "#shared/cloud/enterprise.ts";
import type { Account } from "../accounts/accounts.ts";
import type { CloudDatabase } from "../database.ts";
import type { Mailbox } from "../mail/mailbox.ts";
import { forbidden, notFound, type Rights } from "../rights.ts";
import type { Teams } from "../teams/teams.ts";
import type { Vaults } from "../teams/vaults.ts";
import { Refused } from "../web/refused.ts";

/**
 * A row of the enterprises table as it is stored, with the location still unparsed.
 */
interface Enterprise {
  id: number;
  name: string;
  domain: string;
  /** A `data:` address, or empty. */
  logo: string;
  /** JSON. */
  location: string;
}

interface EnterprisesParts {
  database: CloudDatabase;
  rights: Rights;
  teams: Teams;
  vaults: Vaults;
  mailbox: Mailbox;
}

/** Makes the enterprise of a domain, or replaces its name, logo and place. */
export function saveEnterprise(
  database: CloudDatabase,
  { name, domain, logo, location }: Omit<Enterprise, "id" | "location"> & { location: EnterpriseLocation },
): void {
  // On a conflict the row keeps its id, so departments that refer to it stay attached.
  database.run(
    `INSERT INTO enterprises (name, domain, logo, location) VALUES (?, ?, ?, ?)
     ON CONFLICT DO UPDATE SET name = excluded.name, logo = excluded.logo, location = excluded.location`,
    ...[name, domain, logo, JSON.stringify(location)],
  );
}

/** Companies whose people are known by their address. A department is a team with a location. */
export class Enterprises {
  readonly #parts: EnterprisesParts;

  constructor(parts: EnterprisesParts) {
    this.#parts = parts;
  }

  /** An account belongs to one by its confirmed address, unless it has a team outside. */
  of({ id }: Account): Enterprise | undefined {
    const { database, rights } = this.#parts;
    // Compares the end of the address including the @. For a domain of 11 characters that is the
    // last 12, so neither a longer domain with the same ending nor a subdomain matches. Case is
    // ignored.
    const enterprise = database.get(
      `SELECT enterprises.* FROM people JOIN enterprises ON substr(email, -length(domain) - 1) = '@' || domain COLLATE NOCASE
       WHERE people.id = ? AND is_email_confirmed`,
      id,
    ) as Enterprise | undefined;
    const team = enterprise && rights.membership(id)?.team;
    // Having no team is fine. A team with no enterprise id, or that of another enterprise, differs
    // from this id and rules the account out.
    return team && team.enterprise_id !== enterprise.id ? undefined : enterprise;
  }

  require(account: Account): Enterprise {
    const enterprise = this.of(account);
    if (!enterprise) throw forbidden();
    return enterprise;
  }

  /** The departments in the given country come first. */
  describe(asker: Account, countryCode: string | undefined): EnterpriseRecord {
    const { id, name, domain, logo, location } = this.require(asker);
    // The domain is passed with its @ and used twice through ?1. Unlike in of, people with a team
    // outside are counted. An aggregate query gives a row even when nobody matches.
    const { count } = this.#parts.database.get(
      `SELECT count(*) AS count FROM people
       WHERE is_email_confirmed AND deleted_at IS NULL AND substr(email, -length(?1)) = ?1 COLLATE NOCASE`,
      `@${domain}`,
    )!;
    // Gives 1 or 0, and the sort puts 1 first. Sorting is stable, so departments keep their order
    // by id within both groups, and without a country code that order is unchanged.
    const isNear = (department: EnterpriseDepartment) =>
      Number(department.location.country_code === countryCode);
    return {
      id,
      name,
      icon_url: logo,
      user_count_with_matched_domains: count,
      user_location: JSON.parse(location),
      departments: this.#departments(id).sort((a, b) => isNear(b) - isNear(a)),
    };
  }

  /** A manager who asks again, because the answer was lost, gets the department that they have. */
  createDepartment(owner: Account, { name, location, encrypted_key }: NewDepartment): EnterpriseDepartment {
    const { database, teams, vaults } = this.#parts;
    const enterprise = this.require(owner);
    // The team and its key are stored together, so a failure can't leave a department without a
    // default key.
    return database.transaction(() => {
      const department = { enterprise_id: enterprise.id, location: JSON.stringify(location) };
      const { team, isNew } = teams.create(owner, { name }, department);
      // A repeated request may bring a different key. Storing it would replace the one that the
      // department already uses.
      if (isNew) vaults.setDefaultKey(owner, encrypted_key);
      // Reads the department back, so the answer has the same form as in describe. It is found
      // because require lets through nobody whose team is outside this enterprise.
      return this.#departments(enterprise.id).find(({ id }) => id === team.id)!;
    });
  }

  /** The asker waits until the department's manager answers. */
  join(asker: Account, departmentId: number): void {
    const { rights, teams } = this.#parts;
    // Looking among the departments of the asker's own enterprise keeps out the ids of other
    // teams, with the same answer as for an unknown id.
    if (!this.#departments(this.require(asker).id).some(({ id }) => id === departmentId)) throw notFound();
    const own = rights.membership(asker.id)?.team.id;
    // Asking again for one's own department falls through both branches and changes nothing.
    if (own === undefined) teams.join(asker, departmentId, "Editor");
    else if (own !== departmentId)
      throw Refused.field("department", "You are in another department already.");
  }

  usage(asker: Account): UsageStatistics {
    const departments = this.#departments(this.require(asker).id);
    return {
      departments_count: departments.length,
      members_count: departments.reduce((sum, { filled_slots_count }) => sum + filled_slots_count, 0),
    };
  }

  mailUsage(asker: Account): void {
    const { departments_count, members_count } = this.usage(asker);
    this.#parts.mailbox.send({
      to: asker.known_email,
      subject: "Your usage report",
      text: `${this.require(asker).name} in Vellmar. Departments: ${departments_count}. Members: ${members_count}.`,
    });
  }

  /** Somebody who still waits fills no slot. */
  #departments(enterpriseId: number): EnterpriseDepartment[] {
    // A slot is a participant of the team's default vault. Ordering by id gives callers a fixed
    // order to build on.
    const rows = this.#parts.database.all(
      `SELECT teams.id, teams.name, email AS owner, full_name AS owner_name, location,
       (SELECT count(*) FROM vaults JOIN participants ON vault_id = vaults.id
        WHERE team_id = teams.id AND is_default) AS filled_slots_count
       FROM teams JOIN people ON people.id = owner_id WHERE enterprise_id = ? ORDER BY teams.id`,
      enterpriseId,
    );
    return rows.map((row) => ({ ...(row as EnterpriseDepartment), location: JSON.parse(row.location) }));
  }
}
