import type { PortForwardingRule } from "#shared/records/port-forwarding-rule.ts";
import { PageSlider } from "../../forms/index.ts";
import type { Presenter } from "../../lists/index.ts";
import { PortForwardingRuleForm } from "../form/rule-form.tsx";
import { PortForwardingWizard } from "../wizard/port-forwarding-wizard.tsx";
import type { PortForwardingForms } from "./use-port-forwarding-forms.ts";
import type { RuleCommands } from "./use-rule-commands.ts";
import { useRuleMenuItems } from "./use-rule-menu-items.tsx";

interface PortForwardingSliderProps {
  forms: PortForwardingForms;
  commands: RuleCommands;
  presenter: Presenter<PortForwardingRule>;
}

/** The screen's panel, with the rule form or the wizard. */
export function PortForwardingSlider({ forms, commands, presenter }: PortForwardingSliderProps) {
  const { slider, form } = forms;
  const { sliderOptions: opening, formType } = slider;
  const menu = opening && { items: [form.baseEntity], wizardID: opening.key };
  const menuItems = useRuleMenuItems(menu, commands, { isInForm: true });
  const common = { isOpened: slider.isSliderOpened, onClose: slider.onCloseSlider };
  return (
    <PageSlider controller={slider}>
      {opening && formType === "portForwarding" && (
        <PortForwardingRuleForm
          key={opening.key}
          {...common}
          form={form}
          isAddingNewRule={opening.isAddingNewRule}
          takesFocus={opening.takesFocus}
          refusedStarts={forms.refusedStarts}
          icon={presenter.icon(form.editableEntity)}
          menuItems={menuItems}
          onSwitchToWizard={forms.switchToWizard}
        />
      )}
      {opening && formType === "wizard" && (
        <PortForwardingWizard
          key={opening.key}
          {...common}
          rule={forms.wizardRule}
          onChange={forms.changeWizardRule}
          onSkip={forms.skipWizard}
          onCompleted={forms.handleEdit}
        />
      )}
    </PageSlider>
  );
}
