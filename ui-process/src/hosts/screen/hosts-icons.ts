import {
  mdiAws,
  mdiConsoleLine,
  mdiDigitalOcean,
  mdiLightningBolt,
  mdiLinkVariant,
  mdiMicrosoftAzure,
  mdiSerialPort,
  mdiWindowRestore,
} from "@mdi/js";
import { createPathIcon } from "../../kit/index.ts";

export const QuickConnectIcon = createPathIcon("QuickConnectIcon", mdiLightningBolt);
export const WorkspaceIcon = createPathIcon("WorkspaceIcon", mdiWindowRestore);
export const LinkIcon = createPathIcon("LinkIcon", mdiLinkVariant);
export const TerminalIcon = createPathIcon("TerminalIcon", mdiConsoleLine);
export const SerialIcon = createPathIcon("SerialIcon", mdiSerialPort);
export const AwsIcon = createPathIcon("AwsIcon", mdiAws);
export const AzureIcon = createPathIcon("AzureIcon", mdiMicrosoftAzure);
export const DigitalOceanIcon = createPathIcon("DigitalOceanIcon", mdiDigitalOcean);
