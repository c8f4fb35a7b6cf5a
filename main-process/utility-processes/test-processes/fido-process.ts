/*
 * Runs a utility process that only holds each client until its link closes.
 */
import { runUtilityProcess } from "../../../utilities-process/utility-process.ts";

await runUtilityProcess(async () => (client) => client.closed);
