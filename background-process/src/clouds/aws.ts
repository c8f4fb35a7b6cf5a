/*
 * Lists the machines of an AWS account, from EC2 or Lightsail as the configuration says. Both
 * paths sign each request, read page after page and reduce the two response formats, XML and JSON,
 * to one instance shape. The shared last step then filters the instances and turns them into
 * hosts.
 */
import { AwsV4Signer } from "aws4fetch";
import { z } from "zod";
import { endpoints } from "#shared/endpoints.ts";
import type { AwsConfig } from "#shared/records/cloud-config.ts";
import { attemptAsync } from "#shared/result.ts";
import { findAll, findText, readXml, type XmlElement } from "../import/read-xml.ts";
import { CloudClient, type CloudRequest, type CloudService } from "./cloud-client.ts";
import { type CloudHost, normalizeCloudOsName } from "./cloud-hosts.ts";
import { CloudSyncError } from "./cloud-sync-error.ts";

/**
 * The state code of a machine that is gone for good but may still be listed.
 */
const TERMINATED = 48;
/**
 * Compared with tag keys in lower case, so "Name" and "TITLE" match too.
 */
const LABEL_TAGS = ["label", "name", "title"];

/** What EC2 and Lightsail both tell of a machine. */
interface Instance {
  id?: string | null;
  label?: string | null;
  addresses: Partial<Record<AwsConfig["ipAddressType"], string | null>>;
  stateCode?: number | null;
  os_name: string | undefined;
}

export async function fetchAwsHosts(config: AwsConfig): Promise<CloudHost[]> {
  // The region becomes part of the host name to which the signed request goes.
  if (!/^[a-z\d-]+$/i.test(config.region))
    throw new CloudSyncError("A region holds only letters, digits and hyphens.", config, "InvalidRegion");
  // A service type outside these two finds no function and is refused on the next line.
  const fetchInstances = { ec2: fetchEc2Instances, lightsail: fetchLightsailInstances }[config.serviceType];
  if (!fetchInstances) throw new CloudSyncError("Incorrect cloud config", config);
  return (await fetchInstances(config)).flatMap(({ id, label, addresses, stateCode, os_name }) => {
    // There is no fallback: a machine without the chosen kind of address is left out, even if it
    // has the other.
    const address = config.ipAddressType === "public" ? addresses.public : addresses.private;
    // A missing state code does not exclude a machine. For EC2 it becomes NaN, which is unequal to
    // 48.
    if (!id || !address || stateCode === TERMINATED) return [];
    return { label: label ?? "", address, cloud_instance_id: id, cloud_instance_type: "Amazon AWS", os_name };
  });
}

/**
 * Prepares the client and the signing function for one service. The refusal reader is passed in
 * because EC2 describes errors in XML and Lightsail in JSON.
 */
function connect(config: AwsConfig, readRefusal: CloudService["readRefusal"]) {
  const { accessKeyId, secretAccessKey, region, serviceType: service } = config;
  // With the region eu-west-1, that name takes the place of {region} in the address.
  const address = endpoints.clouds[service].replace("{region}", region);
  // The signature covers the URL, the headers and the body, so the request must be sent just as it
  // is returned here. A new page has another body and needs a new signature.
  const sign = async (headers: Record<string, string>, body: string): Promise<CloudRequest> => {
    const options = { url: `${address}/`, method: "POST", accessKeyId, secretAccessKey, region, service };
    const signed = await attemptAsync(() => new AwsV4Signer({ ...options, headers, body }).sign());
    if (!signed.ok) throw new CloudSyncError("The access key holds characters that it cannot have.", config);
    return { method: "POST", headers: Object.fromEntries(signed.value.headers), body };
  };
  return { client: new CloudClient({ config, address, readRefusal }), sign };
}

function fetchEc2Instances(config: AwsConfig): Promise<Instance[]> {
  const { client, sign } = connect(config, (text) => {
    const [error] = findAll(readXml(text), "Errors", "Error");
    return { message: findText(error, "Message"), type: findText(error, "Code") };
  });
  return client.readAllPages(async (NextToken) => {
    // The first page has no token, and spreading undefined adds no field, so the form then holds
    // only the action and the version.
    const form = { Action: "DescribeInstances", Version: "2016-11-15", ...(NextToken && { NextToken }) };
    const headers = { "content-type": "application/x-www-form-urlencoded" };
    const text = await client.send("/", await sign(headers, String(new URLSearchParams(form))));
    return client.read(() => readEc2Page(readXml(text)));
  });
}

function readEc2Page(root: XmlElement) {
  const [reservations] = findAll(root, "reservationSet");
  // An account without machines still has an empty list. A missing one means that this is not the
  // expected response, and must not look like zero machines.
  if (!reservations) throw new Error("The list of reservations is missing.");
  // A reservation can hold several instances; the path goes through all reservations and gives one
  // flat list.
  const items = findAll(reservations, "item", "instancesSet", "item").map((instance): Instance => {
    const text = (...names: string[]) => findText(instance, ...names);
    const tags = findAll(instance, "tagSet", "item");
    // The first matching tag in the response wins, not the first in LABEL_TAGS: with the tags Env,
    // Title and Name in this order, the label is the value of Title.
    const labelTag = tags.find((tag) => LABEL_TAGS.includes(findText(tag, "key")?.toLowerCase() ?? ""));
    return {
      id: text("instanceId"),
      label: findText(labelTag, "value"),
      addresses: { public: text("ipAddress"), private: text("privateIpAddress") },
      stateCode: Number(text("instanceState", "code")),
      os_name: normalizeCloudOsName(text("platform")) ?? normalizeCloudOsName(text("platformDetails")),
    };
  });
  return { items, next: findText(root, "nextToken") };
}

const text = z.string().nullish();
/**
 * Nullish fields let a machine without, say, a public address pass; only a missing list of
 * instances or a wrong type fails the page.
 */
const lightsailPage = z.object({
  instances: z.array(
    z.object({
      arn: text,
      name: text,
      publicIpAddress: text,
      privateIpAddress: text,
      state: z.object({ code: z.number().nullish() }).nullish(),
      blueprintName: text,
    }),
  ),
  nextPageToken: text,
});

function fetchLightsailInstances(config: AwsConfig): Promise<Instance[]> {
  const { client, sign } = connect(config, (body) => {
    const { message, Message, __type } = JSON.parse(body);
    // Keeps what follows the last "#", so "service#NotFound" becomes "NotFound"; a type without
    // "#" stays whole.
    return { message: message ?? Message, type: __type?.split("#").at(-1) };
  });
  const headers = {
    "content-type": "application/x-amz-json-1.1",
    "x-amz-target": "Lightsail_20161128.GetInstances",
  };
  return client.readAllPages(async (pageToken) => {
    const page = await client.sendForJson(
      "/",
      await sign(headers, JSON.stringify({ pageToken })),
      lightsailPage,
    );
    const items = page.instances.map((instance) => ({
      id: instance.arn,
      label: instance.name,
      addresses: { public: instance.publicIpAddress, private: instance.privateIpAddress },
      stateCode: instance.state?.code,
      os_name: normalizeCloudOsName(instance.blueprintName),
    }));
    return { items, next: page.nextPageToken };
  });
}
