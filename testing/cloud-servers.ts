/*
 * Answers the machine listings of EC2, Lightsail, Azure and DigitalOcean from one web server, with
 * a list of invented machines. The first segment of a request's path selects the service, whose
 * function checks the credentials and then writes a page of machines in that service's own format.
 * `pageOf` does the paging for all four and lets a test step in. The functions share one `cloud`
 * object, which the caller gets back and may change between requests. `cloudConfigOf` makes
 * accounts whose credentials these checks accept, unless it is given another secret.
 */
import { createHash, createHmac } from "node:crypto";
import type { IncomingMessage } from "node:http";
import { text } from "node:stream/consumers";
import type { TestContext } from "node:test";
import { type AnyCloudConfig, createCloudConfig } from "#shared/records/cloud-config.ts";
import { startWebServer } from "./web-server.ts";

export const cloudKinds = ["ec2", "lightsail", "azure", "digitalOcean"] as const;
export type CloudKind = (typeof cloudKinds)[number];

/** The one secret that every account has. Tests look for it where it must not stand. */
export const CLOUD_SECRET = "planted-cloud-secret";
/**
 * Refusals carry this text in whatever field the service uses for messages, except that a wrong
 * Azure bearer token gets an empty object.
 */
export const CLOUD_REFUSAL = "These credentials are unknown.";
const ACCESS_KEY = "AKIDEXAMPLE";
/**
 * The login hands this out and the management calls demand it, so the client secret itself opens
 * nothing there.
 */
const AZURE_TOKEN = "planted-azure-token";

export interface Machine {
  id: number;
  name: string;
  address: string;
}

export interface Reply {
  /**
   * 200 if left out.
   */
  status?: number;
  headers?: Record<string, string>;
  /**
   * A string is sent as it is, an object as JSON, which drops fields that are undefined.
   */
  body: string | object;
}

/**
 * Ids count from 1, addresses from 0, with a carry into the third number: the machine at n = 300
 * is `vm-301` at 198.18.1.44. The third number stays within 255 up to 65536 machines.
 */
export const makeMachines = (count: number): Machine[] =>
  Array.from({ length: count }, (_, n) => ({
    id: n + 1,
    name: `vm-${n + 1}`,
    address: `198.18.${n >> 8}.${n & 255}`,
  }));

/**
 * Pass another secret to get an account that the servers refuse. The Azure tenant has to match the
 * path that `answerAsAzureLogin` expects.
 */
export function cloudConfigOf(kind: CloudKind, secret = CLOUD_SECRET): AnyCloudConfig {
  if (kind === "digitalOcean") return createCloudConfig({ cloudType: "DigitalOcean", token: secret });
  if (kind === "azure")
    return createCloudConfig({
      cloudType: "azure",
      tenant_id: "corp.example",
      client_id: "app",
      client_secret: secret,
    });
  // Only `ec2` and `lightsail` get here, and both serve as `serviceType` unchanged.
  const login = { accessKeyId: ACCESS_KEY, secretAccessKey: secret, region: "eu-west-1" };
  return createCloudConfig({ cloudType: "aws", serviceType: kind, ...login });
}

/** Plays all four services on one origin, each below a path of its own. They check the credentials. */
export async function startCloudServers(t: Pick<TestContext, "after">) {
  const cloud = {
    machines: [] as Machine[],
    pageSize: 200,
    /** Overrides the answer for a page of machines, counted from 0. */
    intercept: undefined as ((page: number) => Reply | undefined | Promise<Reply | undefined>) | undefined,
    /** Where links to further pages lead, if not to this server. */
    nextOrigin: undefined as string | undefined,
  };

  // A missing cursor, null or undefined, means page 0. With 450 machines and 200 a page, cursor
  // "1" gives machines 200 to 399 and the next cursor "2"; page 2 ends at 600, beyond the list,
  // and so names no successor. A list that ends exactly with a page is not followed by an empty
  // one.
  async function pageOf(
    cursor: unknown,
    write: (machines: Machine[], next?: string) => Reply["body"],
  ): Promise<Reply> {
    const page = Number(cursor ?? 0);
    // Awaited before the page is cut, so an interceptor can delay the answer or change the
    // machines first. If it gives undefined, the usual page follows.
    const intercepted = await cloud.intercept?.(page);
    const end = (page + 1) * cloud.pageSize;
    const next = end < cloud.machines.length ? String(page + 1) : undefined;
    return intercepted ?? { body: write(cloud.machines.slice(end - cloud.pageSize, end), next) };
  }
  // Gives undefined after the last page, and the JSON then has no link. Only the path of the
  // request is kept: its other query parameters are dropped.
  const linkTo = (url: URL, page?: string) =>
    page && `${cloud.nextOrigin ?? origin}${url.pathname}?page=${page}`;

  function answerAsEc2(request: IncomingMessage, body: string) {
    const form = new URLSearchParams(body);
    if (!isSigned(request, body, "ec2") || form.get("Action") !== "DescribeInstances") {
      const error = `<Code>AuthFailure</Code><Message>${CLOUD_REFUSAL}</Message>`;
      return { status: 401, body: `<Response><Errors><Error>${error}</Error></Errors></Response>` };
    }
    return pageOf(form.get("NextToken"), (machines, next) =>
      ec2Page(
        machines.map(
          ({ id, name, address }) =>
            `<instanceId>i-${id}</instanceId><ipAddress>${address}</ipAddress><instanceState><code>16</code></instanceState>` +
            `<tagSet><item><key>Name</key><value>${name}</value></item></tagSet><platformDetails>Linux/UNIX</platformDetails>`,
        ),
        next,
      ),
    );
  }

  function answerAsLightsail(request: IncomingMessage, body: string) {
    if (
      !isSigned(request, body, "lightsail") ||
      request.headers["x-amz-target"] !== "Lightsail_20161128.GetInstances"
    )
      return {
        status: 400,
        body: { __type: "com.amazon#UnrecognizedClientException", message: CLOUD_REFUSAL },
      };
    // On the last page `nextPageToken` is undefined and therefore missing from the JSON.
    return pageOf(JSON.parse(body).pageToken, (machines, nextPageToken) => ({
      instances: machines.map(({ id, name, address }) => ({
        arn: `arn:${id}`,
        name,
        publicIpAddress: address,
        state: { code: 16 },
        blueprintName: "Ubuntu",
      })),
      nextPageToken,
    }));
  }

  function answerAsAzureLogin(url: URL, body: string) {
    const isKnown = url.pathname.endsWith("/corp.example/oauth2/v2.0/token");
    if (isKnown && new URLSearchParams(body).get("client_secret") === CLOUD_SECRET)
      return { body: { access_token: AZURE_TOKEN } };
    return { status: 401, body: { error: "invalid_client", error_description: CLOUD_REFUSAL } };
  }

  /** A machine, its interface and its address lie in three resource groups. */
  function answerAsAzure(request: IncomingMessage, url: URL) {
    if (request.headers.authorization !== `Bearer ${AZURE_TOKEN}`) return { status: 401, body: {} };
    // These ids are paths without the `/azure` prefix, so a client has to put the management
    // address before them.
    const idOf = (group: string, id: unknown) =>
      `/subscriptions/s1/resourceGroups/${group}/providers/p/things/${id}`;
    // For `/azure/subscriptions/s1/resourceGroups/network/providers/p/things/7` this gives
    // "network" and "7". A path of another shape leaves both undefined and goes on to the lists
    // below. An interface and an address bear the number of their machine, which leads from one to
    // the next.
    const [, group, id] = /resourceGroups\/(\w+)\/.*\/(\d+)$/.exec(url.pathname) ?? [];
    if (group === "network") {
      // The first configuration has no public address, so a client must look past it.
      const ipConfigurations = [
        { properties: {} },
        { properties: { publicIPAddress: { id: idOf("addresses", id) } } },
      ];
      return { body: { properties: { ipConfigurations } } };
    }
    if (group === "addresses")
      return {
        body: { properties: { ipAddress: cloud.machines.find((each) => each.id === Number(id))?.address } },
      };
    // The empty first entry makes a client cope with a subscription that has no id.
    if (url.pathname.endsWith("/subscriptions")) return { body: { value: [{}, { subscriptionId: "s1" }] } };
    return pageOf(url.searchParams.get("page"), (machines, next) => ({
      value: machines.map(({ id, name }) => ({
        id: idOf("machines", id),
        name,
        properties: {
          networkProfile: { networkInterfaces: [{ id: idOf("network", id) }] },
          storageProfile: { osDisk: { osType: "Linux" } },
        },
      })),
      nextLink: linkTo(url, next),
    }));
  }

  function answerAsDigitalOcean(request: IncomingMessage, url: URL) {
    if (request.headers.authorization !== `Bearer ${CLOUD_SECRET}`)
      return { status: 401, body: { id: "unauthorized", message: CLOUD_REFUSAL } };
    return pageOf(url.searchParams.get("page"), (machines, next) => ({
      droplets: machines.map(({ id, name, address }) => ({
        id,
        name,
        status: "active",
        networks: { v4: [{ type: "public", ip_address: address }] },
        image: { distribution: "Debian" },
      })),
      links: { pages: { next: linkTo(url, next) } },
    }));
  }

  // The handler and `linkTo` read `origin`, which has its value only once the server has started.
  // That works because requests come after that.
  const origin: string = await startWebServer(t, async (request, response) => {
    // The whole body is read first, because the AWS signatures cover its hash.
    const [url, body] = [new URL(request.url!, origin), await text(request)];
    const services: Record<string, () => Reply | Promise<Reply>> = {
      ec2: () => answerAsEc2(request, body),
      lightsail: () => answerAsLightsail(request, body),
      login: () => answerAsAzureLogin(url, body),
      azure: () => answerAsAzure(request, url),
      ocean: () => answerAsDigitalOcean(request, url),
    };
    // `/ec2/eu-west-1` selects `ec2`. The keys above must agree with the paths in `addresses`.
    const reply = await services[url.pathname.split("/")[1]!]!();
    response.writeHead(reply.status ?? 200, reply.headers);
    response.end(typeof reply.body === "string" ? reply.body : JSON.stringify(reply.body));
  });

  // `{region}` stands here literally. `isSigned` takes the region from that place in the path and
  // expects the signature to name the same one.
  const addresses = {
    ec2: `${origin}/ec2/{region}`,
    lightsail: `${origin}/lightsail/{region}`,
    azureLogin: `${origin}/login`,
    azureManagement: `${origin}/azure`,
    digitalOcean: `${origin}/ocean`,
  };
  const environment = {
    VELLMAR_EC2_URL: addresses.ec2,
    VELLMAR_LIGHTSAIL_URL: addresses.lightsail,
    VELLMAR_AZURE_LOGIN_URL: addresses.azureLogin,
    VELLMAR_AZURE_MANAGEMENT_URL: addresses.azureManagement,
    VELLMAR_DIGITALOCEAN_URL: addresses.digitalOcean,
  };
  // Extends `cloud` itself rather than a copy, since the functions above read its fields at each
  // request: a test that sets `machines` or `pageSize` on the result changes the next answer.
  return Object.assign(cloud, { addresses, environment });
}

/** An answer of EC2, from the content of each instance's element. */
export function ec2Page(instances: string[], next?: string): string {
  // Each instance gets a reservation of its own. The content is inserted without escaping, so it
  // must already be well-formed XML.
  const items = instances.map(
    (instance) => `<item><instancesSet><item>${instance}</item></instancesSet></item>`,
  );
  const content = `<reservationSet>${items.join("")}</reservationSet>${next ? `<nextToken>${next}</nextToken>` : ""}`;
  return `<?xml version="1.0"?><DescribeInstancesResponse xmlns="urn:ec2">${content}</DescribeInstancesResponse>`;
}

/** Checks a signature of version 4, without the library that has made it. */
function isSigned({ headers, method, url }: IncomingMessage, body: string, service: string): boolean {
  const sha256 = (data: string) => createHash("sha256").update(data).digest("hex");
  const hmac = (key: string | Buffer, data: string) => createHmac("sha256", key).update(data).digest();
  const date = String(headers["x-amz-date"]);
  // A date of `20150830T123600Z` and the path `/ec2/eu-west-1` give 20150830, eu-west-1, ec2 and
  // aws4_request.
  const scope = [date.slice(0, 8), url!.split("/")[2]!, service, "aws4_request"];
  const [, names = ""] = /SignedHeaders=([^,]*)/.exec(headers.authorization ?? "") ?? [];
  // The headers must keep the order in which the request lists them, because the hash depends on
  // it.
  const lines = names.split(";").map((name) => `${name}:${headers[name]}\n`);
  // The empty third entry is the query string, so a signed request must have none. Each header
  // line ends with a line break of its own, which with the joining one makes the blank line that
  // the format requires.
  const canonical = [method, url, "", lines.join(""), names, sha256(body)].join("\n");
  const signed = ["AWS4-HMAC-SHA256", date, scope.join("/"), sha256(canonical)].join("\n");
  // The key is derived in a chain: the prefixed secret keys the hash of the date, that result keys
  // the region, then the service, then the closing word. The last result signs.
  const signature = hmac(scope.reduce<string | Buffer>(hmac, `AWS4${CLOUD_SECRET}`), signed).toString("hex");
  const credential = [ACCESS_KEY, ...scope].join("/");
  // The header is compared as a whole, down to the spaces after the commas. Without one, the
  // result is false.
  return (
    headers.authorization ===
    `AWS4-HMAC-SHA256 Credential=${credential}, SignedHeaders=${names}, Signature=${signature}`
  );
}
