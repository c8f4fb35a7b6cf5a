import { useDispatch } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { HardwareKey } from "#shared/records/hardware-key.ts";
import { FormPanel, useCommonForm } from "../../forms/index.ts";
import { Button, type MenuItemRecord } from "../../kit/index.ts";
import { PersonalVaultPresenter } from "../../vaults/index.ts";
import { FieldsCard } from "../parts/fields-card.tsx";
import { KeyTextField } from "../parts/key-text-field.tsx";
import { LabelField } from "../parts/label-field.tsx";

interface BiometricKeyPanelProps {
  onClose: () => unknown;
  onExportToHost: (key: HardwareKey) => void;
  menuItems: (key: HardwareKey) => MenuItemRecord[];
}

/** Shows a biometric key. Nothing of it can be changed. */
export function BiometricKeyPanel({ onClose, onExportToHost, menuItems }: BiometricKeyPanelProps) {
  const dispatch = useDispatch();
  const key = useCommonForm({
    formType: "sep",
    entityClass: HardwareKey,
    isValidForSaving: () => false,
  }).editableEntity;
  const exportButton = (
    <Button color="accent" onClick={() => onExportToHost(key)}>
      Export to host
    </Button>
  );
  return (
    <FormPanel
      title="Biometric Key"
      subtitle={<PersonalVaultPresenter variant="small" />}
      menuLabel="Context menu"
      menuItems={menuItems(key)}
      footer={exportButton}
      onClose={onClose}
    >
      <FieldsCard>
        <LabelField icon="sep_key" value={key.label} disabled />
        <KeyTextField
          label="Public Key"
          value={key.public_key}
          disabled
          minRows={6}
          maxRows={10}
          showCopyButton={key.public_key !== ""}
          onCopy={() => dispatch(analytics("copyPublicKeyButtonPressed"))}
        />
      </FieldsCard>
    </FormPanel>
  );
}
