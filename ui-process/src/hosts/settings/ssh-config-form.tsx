/*
 * Builds the SSH card out of optional rows for agent forwarding, startup snippet, host chain,
 * proxy, environment variables and Mosh, with charset and theme among them. Rows display settings
 * mostly from the merged config, decide on their visibility by the saved record, and write to the
 * edited one through the section's change. The host chain, the proxy and the variables are edited
 * in sliders, of which at most one is open at a time.
 */
import { type ReactNode, useState } from "react";
import { useDispatch } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { defaultMoshServerCommand } from "#shared/connecting/mosh-server.ts";
import { FormSlider, PickerField } from "../../forms/index.ts";
import { ButtonMenuSelector, FormInputField, HidableField } from "../../kit/index.ts";
import { AgentIcon, ChainIcon, MoshIcon, ProxyIcon, VariableIcon } from "../forms/form-icons.ts";
import { EnvironmentVariablesForm } from "./editors/environment-variables-form.tsx";
import { HostChainForm } from "./editors/host-chain-form.tsx";
import { ProxyForm } from "./editors/proxy-form.tsx";
import { OptionalRow, SectionCard } from "./section-card.tsx";
import { StartupSnippetTextField } from "./startup-snippet-text-field.tsx";
import { CharsetRow, ThemeRow } from "./terminal-rows.tsx";
import { type SectionProps, useSection } from "./use-section.ts";

/**
 * These are also the names of the config fields, since a submitted value is stored under the name
 * of its editor.
 */
type EditedSetting = "host_chain" | "proxy" | "env_variables";

export function SSHConfigForm(props: SectionProps) {
  const dispatch = useDispatch();
  const section = useSection("ssh", props);
  const { root, disabled, change, promo } = section;
  // Three views of the same settings: the values in effect while editing, which may come from a
  // parent; the values in effect in the saved record; and the record's own values, which may be
  // missing altogether.
  const config = root.getMergedSshConfig();
  // Visibility follows the saved record rather than the edited one, so a row does not vanish at
  // the very keystroke that empties it.
  const saved = props.form.baseEntity.getMergedSshConfig();
  const own = config.current;

  // Undefined means that no slider is open.
  const [openEditor, setOpenEditor] = useState<EditedSetting>();
  const onClose = () => setOpenEditor(undefined);
  // Gives an editor its two callbacks, bound to one setting. Submitting in the proxy editor, for
  // example, calls change({ proxy: value }) and then closes the slider.
  const editorOf = (setting: EditedSetting) => ({
    onClose,
    onSubmit(value: unknown) {
      change({ [setting]: value });
      onClose();
    },
  });

  return (
    <SectionCard section={section}>
      <OptionalRow section={section} isFilled={saved.agent_forwarding}>
        <SwitchRow
          icon={<AgentIcon />}
          title="Agent Forwarding"
          isOn={config.agent_forwarding}
          disabled={disabled}
          onChange={(agent_forwarding) => change({ agent_forwarding })}
        />
      </OptionalRow>
      <OptionalRow section={section} isFilled={saved.startup_snippet}>
        {promo.snippet.banner}
        <StartupSnippetTextField section={section} />
      </OptionalRow>
      <OptionalRow section={section} isFilled={saved.host_chain}>
        {promo.chain.banner}
        <PickerField
          name="Host Chaining"
          icon={<ChainIcon />}
          text={config.host_chain?.displayLabel}
          isInherited={config.host_chain_source === "parent"}
          disabled={disabled}
          endAdornment={promo.chain.icon}
          onOpen={() => {
            dispatch(analytics("editHostChainScreenOpened", { entity: root.nameInAnalytic }));
            setOpenEditor("host_chain");
          }}
          onClear={() => change({ host_chain: null })}
        />
      </OptionalRow>
      <OptionalRow section={section} isFilled={saved.proxy}>
        {promo.proxy.banner}
        <PickerField
          name="Proxy"
          icon={<ProxyIcon />}
          text={config.proxy?.displayLabel}
          isInherited={config.proxy_source === "parent"}
          disabled={disabled}
          endAdornment={promo.proxy.icon}
          onOpen={() => setOpenEditor("proxy")}
          onClear={() => change({ proxy: null })}
        />
      </OptionalRow>
      <OptionalRow section={section} isFilled={saved.env_variables.length > 0}>
        <PickerField
          name="Environment Variable"
          icon={<VariableIcon />}
          text={own?.env_variables?.map(({ name, value }) => `${name}=${value}`).join(", ")}
          disabled={disabled}
          onOpen={() => setOpenEditor("env_variables")}
        />
      </OptionalRow>
      <CharsetRow section={section} />
      <OptionalRow section={section} isFilled={saved.use_mosh}>
        <SwitchRow
          icon={<MoshIcon />}
          title="Mosh"
          isOn={config.use_mosh}
          disabled={disabled}
          onChange={(use_mosh) =>
            change({ use_mosh, mosh_server_command: own?.mosh_server_command || defaultMoshServerCommand })
          }
        />
      </OptionalRow>
      <HidableField visible={config.use_mosh}>
        <MoshCommandField
          command={config.mosh_server_command}
          disabled={disabled}
          onChange={(mosh_server_command) => change({ mosh_server_command })}
        />
      </HidableField>
      <ThemeRow section={section} />

      <FormSlider open={openEditor === "host_chain"} onClose={onClose}>
        <HostChainForm root={root} config={config} {...editorOf("host_chain")} />
      </FormSlider>
      <FormSlider open={openEditor === "proxy"} onClose={onClose}>
        <ProxyForm proxy={own?.proxy} {...editorOf("proxy")} />
      </FormSlider>
      <FormSlider open={openEditor === "env_variables"} onClose={onClose}>
        <EnvironmentVariablesForm
          variables={own?.env_variables}
          hostTitle={root.displayLabel}
          {...editorOf("env_variables")}
        />
      </FormSlider>
    </SectionCard>
  );
}

interface SwitchRowProps {
  icon: ReactNode;
  title: string;
  /**
   * The value in effect, which may be inherited.
   */
  isOn: boolean;
  disabled: boolean;
  onChange: (isOn: boolean) => void;
}

/**
 * Both pairs of titles get the same words, so the row and its menu speak of "Enabled" and
 * "Disabled" alike.
 */
function SwitchRow({ isOn, onChange, ...rowProps }: SwitchRowProps) {
  return (
    <ButtonMenuSelector
      {...rowProps}
      isActive={isOn}
      menuItemHandler={onChange}
      enabledTitle="Enabled"
      enableTitle="Enabled"
      disabledTitle="Disabled"
      disableTitle="Disabled"
    />
  );
}

interface MoshCommandFieldProps {
  /** The command in effect. */
  command: string;
  disabled: boolean;
  /**
   * Null removes the record's own command, after which an inherited one can take effect.
   */
  onChange: (command: string | null) => void;
}

/**
 * Edits the command while Mosh is in effect. The switch above stores a command together with
 * use_mosh, either the record's own or the default, so a record whose switch was used has one to
 * show here.
 */
function MoshCommandField({ command, disabled, onChange }: MoshCommandFieldProps) {
  // Without this, an inherited command would jump into the box as soon as the user has emptied it.
  const [isEmptied, setEmptied] = useState(false);
  // Suppose the parent has command B and the user deletes the record's own A. The command in
  // effect becomes B, but the box stays empty and shows B only as its placeholder until the field
  // is left.
  const text = isEmptied ? "" : command;
  return (
    <FormInputField
      value={text}
      placeholder={command || defaultMoshServerCommand}
      disabled={disabled}
      slotProps={{ htmlInput: { "aria-label": "Mosh server command", spellCheck: false } }}
      onChange={({ target: { value } }) => {
        // Any typed character ends the emptied state, and the box follows the stored command
        // again.
        setEmptied(value === "");
        onChange(value || null);
      }}
      onBlur={() => {
        // On leaving, the box goes back to showing the command in effect, such as an inherited
        // one.
        setEmptied(false);
        // If the command in effect is an empty string, the default is stored, so leaving the field
        // does not keep it blank.
        if (command === "") onChange(defaultMoshServerCommand);
      }}
    />
  );
}
