/*
 * Builds the large square pictures from icon paths, each a white sign on a tile with a colour
 * gradient. A tone selects the two colours of the gradient, and createIcon turns the drawing into
 * a component. The emblems differ only in name, path and tone.
 */
import {
  mdiAccountGroup,
  mdiAccountMultiplePlus,
  mdiAlert,
  mdiAlertCircleOutline,
  mdiBadgeAccountHorizontal,
  mdiBriefcaseVariant,
  mdiCellphoneMessage,
  mdiCheckBold,
  mdiCloudLock,
  mdiConsole,
  mdiCreation,
  mdiEmailCheckOutline,
  mdiEmailOutline,
  mdiFingerprint,
  mdiFormTextboxPassword,
  mdiKeyRemove,
  mdiLockReset,
  mdiLogoutVariant,
  mdiMapMarker,
  mdiSend,
  mdiShieldLock,
  mdiTrayArrowDown,
  mdiUpdate,
  mdiWifiOff,
} from "@mdi/js";
import { createIcon } from "./create-icon.tsx";

/**
 * Each pair is the start and the end of the gradient, which runs from the top left corner to the
 * bottom right.
 */
const tones = {
  bright: ["#2091F6", "#21B568"],
  magic: ["#2091F6", "#AF5FFF"],
  danger: ["#F8AA4B", "#F25E61"],
  quiet: ["#8D91A5", "#5A5E73"],
};

/** The picture at the top of a step: a sign on a coloured tile. */
function createEmblem(name: string, path: string, tone: keyof typeof tones = "bright") {
  const [from, to] = tones[tone];
  // The faint outer tile fills all 64 units, and the solid one leaves 6 on each side: 6 + 52 + 6.
  // The sign's 24-unit square grows to 30 and starts at 17, which centres it: 17 + 30 + 17. The
  // gradient's id goes through id() so that two emblems on a page do not share one. A style from
  // the caller replaces flexShrink, which keeps the picture from being squeezed in a tight row.
  return createIcon(name, { width: 64, height: 64, style: { flexShrink: 0 } }, (id) => (
    <>
      <linearGradient id={id("tile")} x2={1} y2={1}>
        <stop stopColor={from} />
        <stop offset={1} stopColor={to} />
      </linearGradient>
      <rect width={64} height={64} rx={20} fill={`url(#${id("tile")})`} opacity={0.2} />
      <rect x={6} y={6} width={52} height={52} rx={15} fill={`url(#${id("tile")})`} />
      <path d={path} fill="white" transform="translate(17 17) scale(1.25)" />
    </>
  ));
}

/**
 * Emblems are made once, when the module loads. Made during a render, each would be a new
 * component type and mount afresh every time.
 */
export const VaultEmblem = createEmblem("VaultEmblem", mdiCloudLock);
export const SparklesEmblem = createEmblem("SparklesEmblem", mdiCreation, "magic");
export const SharedTerminalEmblem = createEmblem("SharedTerminalEmblem", mdiConsole);
export const TeamEmblem = createEmblem("TeamEmblem", mdiAccountGroup);
export const InviteEmblem = createEmblem("InviteEmblem", mdiAccountMultiplePlus);
export const NameEmblem = createEmblem("NameEmblem", mdiBadgeAccountHorizontal);
export const RoleEmblem = createEmblem("RoleEmblem", mdiBriefcaseVariant);
export const PlaceEmblem = createEmblem("PlaceEmblem", mdiMapMarker);
export const PaperPlaneEmblem = createEmblem("PaperPlaneEmblem", mdiSend);
export const WarningEmblem = createEmblem("WarningEmblem", mdiAlert, "danger");
export const EnvelopeEmblem = createEmblem("EnvelopeEmblem", mdiEmailOutline);
export const SentMailEmblem = createEmblem("SentMailEmblem", mdiEmailCheckOutline);
export const PasswordEmblem = createEmblem("PasswordEmblem", mdiFormTextboxPassword);
export const ResetEmblem = createEmblem("ResetEmblem", mdiLockReset, "danger");
export const DoneEmblem = createEmblem("DoneEmblem", mdiCheckBold);
export const LogOutEmblem = createEmblem("LogOutEmblem", mdiLogoutVariant, "danger");
export const BiometricEmblem = createEmblem("BiometricEmblem", mdiFingerprint);
export const ErrorEmblem = createEmblem("ErrorEmblem", mdiAlertCircleOutline, "danger");
/**
 * The grey tone is used for this emblem alone.
 */
export const OfflineEmblem = createEmblem("OfflineEmblem", mdiWifiOff, "quiet");
export const ShieldEmblem = createEmblem("ShieldEmblem", mdiShieldLock);
export const PhoneEmblem = createEmblem("PhoneEmblem", mdiCellphoneMessage);
export const UpdateEmblem = createEmblem("UpdateEmblem", mdiUpdate, "magic");
export const LostKeyEmblem = createEmblem("LostKeyEmblem", mdiKeyRemove, "danger");
export const ImportEmblem = createEmblem("ImportEmblem", mdiTrayArrowDown);
