import cityTimezones from "city-timezones";
import type { EnterpriseLocation } from "#shared/cloud/enterprise.ts";

const SUGGESTION_COUNT = 8;

export interface Place {
  location: EnterpriseLocation;
  point: [longitude: number, latitude: number];
}

/** Whatever the case, and with or without accents. */
const fold = (text: string) => text.normalize("NFD").replace(/\p{M}/gu, "").toLowerCase().trim();

/** The larger towns first. Suggestions are told apart by their text, so of two with the same one the larger stays. */
const places = new Map<string, Place>();
for (const town of cityTimezones.cityMapping.toSorted((a, b) => b.pop - a.pop)) {
  const { city, province, country, iso2, lng, lat } = town;
  const region = province || "";
  const text = [...new Set([city, region, country])].filter(Boolean).join(", ");
  // A few disputed lands have a number in place of a code.
  const location = { city, region, country_code: typeof iso2 === "string" ? iso2 : "", text };
  if (!places.has(fold(text))) places.set(fold(text), { location, point: [lng, lat] });
}

/** The places whose text begins with what was typed. */
export function suggestPlaces(input: string): Place[] {
  const typed = fold(input);
  if (!typed) return [];
  const matches = places.entries().filter(([text]) => text.startsWith(typed));
  return [...matches.take(SUGGESTION_COUNT).map(([, place]) => place)];
}

/** By its whole text, or the largest town of that name. */
export function findPlace(text: string): Place | undefined {
  const wanted = fold(text);
  return places.get(wanted) ?? places.values().find(({ location }) => fold(location.city) === wanted);
}
