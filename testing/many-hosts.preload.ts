import { Store } from "../background-process/src/storage/store.ts";
import { saveManyHosts } from "./many-hosts.ts";

// Loaded into the background process before its own code. Saving a host with the address "many:2000" then stores that
// many hosts at once: a request for each would publish the whole list as often.

const { setHost } = Store.prototype;
Store.prototype.setHost = function (host, ...rest) {
  const [, count] = /^many:(\d+)$/.exec(host.address) ?? [];
  return count ? saveManyHosts(this, Number(count)) : setHost.call(this, host, ...rest);
};
