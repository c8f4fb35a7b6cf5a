/*
 * Connects the enterprise operations of the API to the Enterprises class, passing on the account
 * of the session. Most handlers leave the check of membership to the method they call. The two for
 * places and maps don't use such a method, so they call require themselves.
 */
import { notFound } from "../rights.ts";
import type { Handlers } from "../server/handlers.ts";
import type { ServiceParts } from "../service-parts.ts";

/** What the service does for the operations of enterprises. Towns and maps are large, and loaded when first needed. */
export function makeEnterpriseHandlers({ enterprises }: ServiceParts) {
  return {
    getEnterprise: ({ country_code }, { account }) => enterprises.describe(account, country_code),
    createEnterpriseDepartment: ({ create_departments: [department] }, { account }) =>
      enterprises.createDepartment(account, department),
    joinEnterpriseDepartment: ({ department }, { account }) => enterprises.join(account, department),
    async retrievePlaceSuggestions({ input }, { account }) {
      // Comes before the import, so an account without an enterprise is refused without loading
      // the towns. Later imports reuse the loaded module.
      enterprises.require(account);
      const { suggestPlaces } = await import("./places.ts");
      return { suggestions: suggestPlaces(input).map(({ location }) => location) };
    },
    async getEnterpriseMap({ location }, { account }) {
      enterprises.require(account);
      const [{ findPlace }, { drawMap }] = await Promise.all([import("./places.ts"), import("./map.ts")]);
      const place = findPlace(location);
      // A text that matches no town is answered as not found, before anything is drawn.
      if (!place) throw notFound();
      return { image: `data:image/svg+xml;base64,${Buffer.from(drawMap(place.point)).toString("base64")}` };
    },
    getEnterpriseUsageStatistics: (_, { account }) => enterprises.usage(account),
    sendEnterpriseUsageReport: (_, { account }) => enterprises.mailUsage(account),
  } satisfies Partial<Handlers>;
}
