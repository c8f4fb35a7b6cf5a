import { z } from "zod";
import { endpoints } from "#shared/endpoints.ts";
import type { DigitalOceanConfig } from "#shared/records/cloud-config.ts";
import { CloudClient } from "./cloud-client.ts";
import { type CloudHost, normalizeCloudOsName } from "./cloud-hosts.ts";

const text = z.string().nullish();
const networkList = z.array(z.object({ type: text, ip_address: text })).nullish();
const dropletsPage = z.object({
  droplets: z.array(
    z.object({
      id: z.union([z.number(), z.string()]).nullish(),
      name: text,
      status: text,
      networks: z.object({ v4: networkList, v6: networkList }).nullish(),
      image: z.object({ distribution: text }).nullish(),
    }),
  ),
  links: z.object({ pages: z.object({ next: text }).nullish() }).nullish(),
});

/** The active droplets, each by its public address where it has one. */
export async function fetchDigitalOceanHosts(config: DigitalOceanConfig): Promise<CloudHost[]> {
  const client = new CloudClient({
    config,
    address: endpoints.clouds.digitalOcean,
    readRefusal(body) {
      const { message, id } = JSON.parse(body);
      return { message, type: id };
    },
  });
  const request = { headers: { authorization: `Bearer ${config.token}` } };
  const droplets = await client.readAllPages(async (next = "/v2/droplets?per_page=200") => {
    const page = await client.sendForJson(next, request, dropletsPage);
    return { items: page.droplets, next: page.links?.pages?.next };
  });
  return droplets.flatMap(({ id, name, status, networks, image }) => {
    const all = [...(networks?.v4 ?? []), ...(networks?.v6 ?? [])];
    const address = (all.find(({ type }) => type === "public") ?? all[0])?.ip_address;
    if (status !== "active" || !address || !id) return [];
    return {
      label: name ?? "",
      address,
      cloud_instance_id: String(id),
      cloud_instance_type: "DigitalOcean",
      os_name: normalizeCloudOsName(image?.distribution),
    };
  });
}
