import { z } from "zod";
import { serverId } from "./records.ts";
import { newTeam, sealedKey } from "./team.ts";

const text = z.string().max(200);

export const enterpriseLocation = z.object({ city: text, region: text, country_code: text, text });
export type EnterpriseLocation = z.infer<typeof enterpriseLocation>;

/** Pages load no picture from outside, so it comes within its address. */
export const inlineImage = z.string().startsWith("data:image/");

export const enterpriseDepartment = z.object({
  id: z.int(),
  name: z.string(),
  /** The manager's e-mail. */
  owner: z.string(),
  owner_name: z.string(),
  filled_slots_count: z.int(),
  location: enterpriseLocation,
});
export type EnterpriseDepartment = z.infer<typeof enterpriseDepartment>;

export const enterpriseRecord = z.object({
  id: serverId,
  name: z.string(),
  icon_url: inlineImage.or(z.literal("")),
  user_count_with_matched_domains: z.int(),
  user_location: enterpriseLocation,
  departments: z.array(enterpriseDepartment),
});
export type EnterpriseRecord = z.infer<typeof enterpriseRecord>;

export const newDepartment = newTeam
  .pick({ name: true })
  .extend({ location: enterpriseLocation, encrypted_key: sealedKey });
export type NewDepartment = z.infer<typeof newDepartment>;

export const usageStatistics = z.object({ departments_count: z.int(), members_count: z.int() });
export type UsageStatistics = z.infer<typeof usageStatistics>;
