/*
 * Lists the Azure machines that can be reached at a public address. It first trades the client
 * secret for a token, then goes through the subscriptions and their machines, and follows each
 * machine's references to its network interface and on to the address. The token is fetched once
 * and serves all requests of the run.
 */
import { type ZodType, z } from "zod";
import { endpoints } from "#shared/endpoints.ts";
import type { AzureConfig } from "#shared/records/cloud-config.ts";
import { CloudClient } from "./cloud-client.ts";
import type { CloudHost } from "./cloud-hosts.ts";
import { CloudSyncError } from "./cloud-sync-error.ts";

/**
 * Each machine can need two further requests, so this bounds how many run at the same time.
 */
const MACHINES_AT_ONCE = 8;

const text = z.string().nullish();
/**
 * Azure names related resources by id only; what they hold takes a request of its own.
 */
const reference = z.object({ id: text }).nullish();
const subscription = z.object({ subscriptionId: text });
const machine = z.object({
  id: text,
  name: text,
  properties: z.object({
    networkProfile: z.object({ networkInterfaces: z.array(reference).nullish() }).nullish(),
    storageProfile: z.object({ osDisk: z.object({ osType: text }).nullish() }).nullish(),
  }),
});
/**
 * The configurations are required here, unlike most fields of a machine, because the search for an
 * address goes through them.
 */
const networkInterface = z.object({
  properties: z.object({
    ipConfigurations: z.array(z.object({ properties: z.object({ publicIPAddress: reference }).nullish() })),
  }),
});
const publicAddress = z.object({ properties: z.object({ ipAddress: text }) });

/** The machines of all subscriptions that have a public address. */
export async function fetchAzureHosts(config: AzureConfig): Promise<CloudHost[]> {
  const request = { headers: { authorization: `Bearer ${await fetchToken(config)}` } };
  const client = new CloudClient({
    config,
    address: endpoints.clouds.azureManagement,
    readRefusal(body) {
      // The management service nests its error in an object, whereas the login service further
      // below puts its fields at the top level.
      const { message, code } = JSON.parse(body).error;
      return { message, type: code };
    },
  });
  // Reads a list to its end. The path serves only the first request; after that the link from the
  // previous page is used as it is, since it already holds the query.
  const list = <Item>(path: string, item: ZodType<Item>) => {
    const schema = z.object({ value: z.array(item), nextLink: text });
    return client.readAllPages(async (next) => {
      const { value, nextLink } = await client.sendForJson(next ?? path, request, schema);
      return { items: value, next: nextLink };
    });
  };
  // By its own id: an interface or an address can lie in another resource group than its machine.
  const getById = <Value>(id: string, schema: ZodType<Value>) =>
    client.sendForJson(`${id}?api-version=2025-05-01`, request, schema);

  async function hostOf({ id, name, properties }: z.infer<typeof machine>): Promise<CloudHost | undefined> {
    // The first interface listed stands for the machine.
    const interfaceId = properties.networkProfile?.networkInterfaces?.[0]?.id;
    if (!id || !interfaceId) return undefined;
    const { ipConfigurations } = (await getById(interfaceId, networkInterface)).properties;
    // An interface can have several configurations; the first that refers to a public address is
    // used, and those without one are passed over.
    const addressId = ipConfigurations.map((each) => each.properties?.publicIPAddress?.id).find(Boolean);
    const address = addressId && (await getById(addressId, publicAddress)).properties.ipAddress;
    // An address resource can exist without an address assigned to it, so this is checked again
    // after the second request.
    if (!address) return undefined;
    const os_name = properties.storageProfile?.osDisk?.osType ?? undefined;
    return { label: name ?? "", address, cloud_instance_id: id, cloud_instance_type: "azure", os_name };
  }

  const hosts: CloudHost[] = [];
  // Subscriptions are read one after another, and a failure in any of them fails the whole list
  // instead of giving a part of it.
  for (const { subscriptionId } of await list("/subscriptions?api-version=2022-12-01", subscription)) {
    if (!subscriptionId) continue;
    const path = `/subscriptions/${encodeURIComponent(subscriptionId)}/providers/Microsoft.Compute/virtualMachines`;
    const machines = await list(`${path}?api-version=2026-03-01`, machine);
    // Twenty machines are looked up in groups of 8, 8 and 4, each starting when the one before has
    // finished. Promise.all keeps the order of the machines.
    for (let start = 0; start < machines.length; start += MACHINES_AT_ONCE) {
      const found = await Promise.all(machines.slice(start, start + MACHINES_AT_ONCE).map(hostOf));
      hosts.push(...found.filter((host) => host !== undefined));
    }
  }
  return hosts;
}

async function fetchToken(config: AzureConfig): Promise<string> {
  // The check below needs a letter or digit first and allows no slash, so "example.org" passes,
  // while "../x" cannot lead to another path.
  const { tenant_id, client_id, client_secret } = config;
  // The tenant becomes part of the path to which the secret is posted.
  if (!/^[a-z\d][a-z\d.-]*$/i.test(tenant_id))
    throw new CloudSyncError(
      "A tenant ID holds only letters, digits, dots and hyphens.",
      config,
      "InvalidTenant",
    );
  const client = new CloudClient({
    config,
    address: endpoints.clouds.azureLogin,
    readRefusal(body) {
      const { error, error_description } = JSON.parse(body);
      return { message: error_description, type: error };
    },
  });
  // The token is valid for the management service only, under the permissions already granted to
  // the client.
  const scope = "https://management.azure.com/.default";
  // URLSearchParams escapes the values, so a secret such as "a+b&c" is sent as "a%2Bb%26c" and
  // arrives whole.
  const { access_token } = await client.sendForJson(
    `/${tenant_id}/oauth2/v2.0/token`,
    {
      method: "POST",
      headers: { "content-type": "application/x-www-form-urlencoded" },
      body: String(
        new URLSearchParams({ grant_type: "client_credentials", client_id, client_secret, scope }),
      ),
    },
    z.object({ access_token: z.string() }),
  );
  return access_token;
}
