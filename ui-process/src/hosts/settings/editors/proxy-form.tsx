/*
 * Edits a proxy's address together with its credentials, which are either an identity chosen from
 * the list or a username and password typed here. The proxy is flattened into plain field values
 * when the form mounts, edits are collected as a separate set of changes, and the two are merged
 * on each render. On save the merged values are turned back into a Proxy. The nested slider for
 * picking an identity changes the same set, so nothing reaches the parent before saving.
 */
import { createElement, useRef, useState } from "react";
import { useDispatch } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { Identity } from "#shared/records/identity.ts";
import { getDefaultProxyPort, PROXY_TYPES, Proxy, type ProxyType } from "#shared/records/proxy.ts";
import { IdentityIcon, mapCredentialOptionIcon, SelectIdentityForm } from "../../../credentials/index.ts";
import {
  EditorForm,
  FormSection,
  FormSlider,
  isValidPort,
  PickerField,
  useFocusAfterSlide,
} from "../../../forms/index.ts";
import { Button, defineStyles, FormInputField, Select, TextField } from "../../../kit/index.ts";

const typeNames: Record<ProxyType, string> = { http: "HTTP", socks: "SOCKS5" };
const typeItems = PROXY_TYPES.map((value) => ({ value, name: typeNames[value] }));

const useStyles = defineStyles()({
  address: { display: "grid", gridTemplateColumns: "3fr 2fr", gap: "18px 10px", paddingTop: 6 },
  hostname: { gridColumn: "1 / -1" },
});

/**
 * Splits the identity by is_visible. A visible one fills the identity field and leaves the
 * username and password empty; a hidden one does the reverse, so its values can be typed over.
 * Without an identity all three are empty. The port becomes text because an input may be blank
 * while the user types.
 */
function valuesOf({ hostname, port, type, identity }: Proxy) {
  const inline = identity?.is_visible ? null : identity;
  return {
    hostname,
    port: String(port),
    type,
    identity: inline ? null : identity,
    username: inline?.username ?? "",
    password: inline?.password ?? "",
  };
}

type ProxyValues = ReturnType<typeof valuesOf>;

/**
 * The reverse of valuesOf. It needs the proxy that the form began with, to carry over the fields
 * that are not shown.
 */
function buildProxy(given: Proxy | null | undefined, values: ProxyValues): Proxy {
  const { username, password } = values;
  // With the ids of the stored credentials, they are updated instead of stored a second time.
  const stored = given?.identity?.is_visible ? null : given?.identity;
  // One filled field is enough for a hidden identity; with both blank there is none.
  const inline =
    username || password ? new Identity({ ...stored, is_visible: false, username, password }) : null;
  // A picked identity wins over typed credentials. Those stay among the changes while the identity
  // is selected, and show again if it is cleared.
  return new Proxy({
    ...given,
    hostname: values.hostname.trim(),
    port: Number(values.port),
    type: values.type,
    identity: values.identity ?? inline,
  });
}

interface ProxyFormProps {
  /** The record's own proxy. */
  proxy: Proxy | null | undefined;
  onSubmit: (proxy: Proxy) => void;
  onClose: () => void;
}

export function ProxyForm({ proxy: given, onSubmit, onClose }: ProxyFormProps) {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  // Fixed at mounting, so a later change of the prop neither swaps the values under the user nor
  // mixes two records on save.
  const [proxy] = useState(given);
  const [initial] = useState(() => valuesOf(proxy ?? new Proxy()));
  // Undefined until the first edit, which keeps saving off. It also tells an untouched hostname
  // from one that was emptied, so a new form does not open with an error.
  const [changes, setChanges] = useState<Partial<ProxyValues>>();
  const values = { ...initial, ...changes };
  const change = (fields: Partial<ProxyValues>) => setChanges({ ...changes, ...fields });
  const hostnameInput = useRef<HTMLInputElement>(null);
  useFocusAfterSlide(hostnameInput);

  // Replaces a port that is blank or equals the current type's default with the default of the new
  // type. Any other port, for example a typed 9000 that is not that default, is kept.
  const changeType = (type: ProxyType) => {
    const hasOwnPort = values.port !== "" && Number(values.port) !== getDefaultProxyPort(values.type);
    change({ type, port: hasOwnPort ? values.port : String(getDefaultProxyPort(type)) });
  };
  const [isPicking, setPicking] = useState(false);
  const stopPicking = () => setPicking(false);
  const pickIdentity = () => {
    dispatch(analytics("selectEntityScreenOpened", { entity: "Identity" }));
    setPicking(true);
  };
  // The name serves as the key for reading the value and for writing the change, and it also
  // selects the icon and whether the text is masked.
  const credentialField = (name: "username" | "password", placeholder: string) => (
    <FormInputField
      type={name === "password" ? "password" : "text"}
      placeholder={placeholder}
      value={values[name]}
      InputProps={{ startAdornment: createElement(mapCredentialOptionIcon[name]) }}
      onChange={({ target }) => change({ [name]: target.value })}
    />
  );

  return (
    <EditorForm
      title={proxy ? "Edit Proxy" : "New Proxy"}
      canSave={changes !== undefined && values.hostname.trim() !== "" && values.port !== ""}
      onSave={() => onSubmit(buildProxy(proxy, values))}
      onClose={onClose}
    >
      <FormSection title="Address">
        <div className={classes.address}>
          <TextField
            required
            label="Hostname"
            className={classes.hostname}
            value={values.hostname}
            inputRef={hostnameInput}
            spellCheck={false}
            error={changes?.hostname === "" && { message: "Required" }}
            onChange={({ target }) => change({ hostname: target.value })}
          />
          <Select label="Type" items={typeItems} value={values.type} onChange={changeType} />
          <TextField
            required
            label="Port"
            value={values.port}
            error={values.port === "" && { message: "Required" }}
            onChange={({ target: { value } }) => {
              // Text that is no valid port is ignored, and the field keeps its last value. An
              // empty one is let through so that it can be cleared, and the && keeps it empty,
              // since Number would turn it into 0. The conversion to a number and back drops
              // leading zeros from what is accepted.
              if (value === "" || isValidPort(value)) change({ port: value && String(Number(value)) });
            }}
          />
        </div>
      </FormSection>
      <FormSection title="Credentials">
        {values.identity ? (
          <PickerField
            name="Identity field"
            icon={<IdentityIcon />}
            text={values.identity.displayLabel || "Identity"}
            onOpen={pickIdentity}
            onClear={() => change({ identity: null })}
          />
        ) : (
          <>
            {credentialField("username", "Username")}
            {credentialField("password", "Password")}
            <Button fullWidth size="medium" leftIcon={<IdentityIcon />} onClick={pickIdentity}>
              Select an identity
            </Button>
          </>
        )}
      </FormSection>
      <FormSlider open={isPicking} onClose={stopPicking}>
        <SelectIdentityForm
          ignoreCredentialsMode
          identity={values.identity?.local_id}
          onClick={({ identity }) => change({ identity })}
          onClose={stopPicking}
        />
      </FormSlider>
    </EditorForm>
  );
}
