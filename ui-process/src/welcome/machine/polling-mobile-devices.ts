import { fromCallback } from "xstate";
import { getUserDevices } from "#shared/actions/account.ts";
import { dispatchRequest, type WorkflowRunner } from "#shared/actions/requests.ts";

const POLLING_INTERVAL = 3000;
const mobileTypes = ["iPhone", "Google"];

/** Polls for phones that have logged in and sends them to the machine, until a request fails. */
export const pollingMobileDevicesActor = (runner: WorkflowRunner) =>
  fromCallback(({ sendBack }) => {
    let latestTick = 0;
    const poll = async () => {
      const tick = ++latestTick;
      try {
        const devices = await dispatchRequest(runner, getUserDevices, undefined);
        const data = devices.filter(({ mobile_type }) => mobileTypes.includes(mobile_type));
        if (tick === latestTick) sendBack({ type: "USER_MOBILE_DEVICES_FETCHED", data });
      } catch {
        // The step can be left with "Do it later" all the same.
        if (tick === latestTick) clearInterval(timer);
      }
    };
    const timer = setInterval(poll, POLLING_INTERVAL);
    void poll();
    return () => clearInterval(timer);
  });
