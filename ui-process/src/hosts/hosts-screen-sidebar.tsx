/*
 * Fills the slider by the controller's `formType`: the form of a host, that of a group, or nothing
 * for another value.
 */
import type { ComponentProps } from "react";
import type { Host } from "#shared/records/host.ts";
import { loadOnFirstUse } from "../base/window/load-on-first-use.tsx";
import { PageSlider, type PageSliderFormController } from "../forms/index.ts";

/**
 * Both panels come from one module. Repeating the `import()` yields the module already loaded, so
 * the second panel costs no further load.
 */
const loadPanels = () => import("./forms/hosts-page-panels.tsx");
const HostPanel = loadOnFirstUse(async () => (await loadPanels()).HostsPageHostPanel);
const GroupPanel = loadOnFirstUse(async () => (await loadPanels()).HostsPageGroupPanel);

interface HostsScreenSidebarProps {
  controller: ComponentProps<typeof PageSlider>["controller"] &
    Pick<PageSliderFormController, "formType" | "onCloseSlider">;
  connectToHost: (host: Host) => void;
  isOpenedFromEmptyScreen?: boolean;
}

/** The panel beside the Hosts screen, with the form of a host or of a group. */
export function HostsScreenSidebar({ controller, ...hostProps }: HostsScreenSidebarProps) {
  // The other props, for connecting and for the empty screen, go to the host's panel alone.
  const { formType, onCloseSlider } = controller;
  return (
    <PageSlider controller={controller}>
      {formType === "host" && <HostPanel {...hostProps} onClose={onCloseSlider} />}
      {formType === "group" && <GroupPanel onClose={onCloseSlider} />}
    </PageSlider>
  );
}
