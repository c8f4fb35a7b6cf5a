/*
 * Holds the content of the welcome flow's pictures as plain data: for each picture name a central
 * sign, the labels around it and whether it is lit. The drawing code picks the positions from the
 * number of labels and their order, so this data decides the layout too. Some pictures share a
 * label array, and two pairs differ in nothing but their light.
 */
import {
  mdiAccount,
  mdiAccountGroup,
  mdiAccountPlus,
  mdiBadgeAccountHorizontal,
  mdiCellphone,
  mdiCellphoneKey,
  mdiCellphoneLink,
  mdiCheckCircle,
  mdiCloudLock,
  mdiCloudSync,
  mdiCodeBraces,
  mdiConsole,
  mdiCreation,
  mdiEmailCheck,
  mdiEmailNewsletter,
  mdiFolder,
  mdiFormTextboxPassword,
  mdiGift,
  mdiImport,
  mdiKeyVariant,
  mdiLaptop,
  mdiLightbulbOn,
  mdiLock,
  mdiNewspaper,
  mdiNumeric,
  mdiSafeSquare,
  mdiServer,
  mdiShieldCheck,
  mdiShieldKey,
} from "@mdi/js";
import type { ScreenImage } from "../machine/welcome-context.ts";

/**
 * The text also serves as the React key when the labels are drawn, so it must be unique within a
 * scene. Signs may repeat, as the three check marks of "gift" do.
 */
type Label = [sign: string, text: string];

/** What one picture of the welcome flow shows. Signs are paths in a square of 24. */
export interface Scene {
  sign: string;
  /**
   * The drawing has positions for two to five labels; another count fails when it is rendered. The
   * order matters as well: with two labels, the first lands at the upper left and the second at
   * the lower right.
   */
  labels: Label[];
  /** False for something that has not come to life yet. */
  isLit?: boolean;
}

/**
 * Shared by "vault", "vaultHighlighted", "lock" and "import", so a change here shows in all four.
 */
const records: Label[] = [
  [mdiServer, "Hosts"],
  [mdiKeyVariant, "Keys"],
  [mdiCodeBraces, "Snippets"],
  [mdiFormTextboxPassword, "Passwords"],
];
/**
 * Shared by both other-platforms scenes, so that the labels stay in place when the picture lights
 * up.
 */
const devices: Label[] = [
  [mdiLaptop, "Desktop"],
  [mdiCellphone, "Phone"],
];

/**
 * The Record type makes the compiler demand a scene for each image name. A scene without isLit
 * counts as lit, so "vault" and "otherPlatforms" turn it off explicitly and their counterparts
 * leave it out.
 */
export const scenes: Record<ScreenImage, Scene> = {
  features: {
    sign: mdiConsole,
    labels: [
      [mdiCloudSync, "Sync"],
      [mdiCreation, "Autocomplete"],
      [mdiFolder, "SFTP"],
      [mdiAccountGroup, "Teamwork"],
      [mdiKeyVariant, "Keychain"],
    ],
  },
  vault: { sign: mdiSafeSquare, labels: records, isLit: false },
  vaultHighlighted: { sign: mdiSafeSquare, labels: records },
  vaultPassword: {
    sign: mdiShieldKey,
    labels: [
      [mdiLock, "End-to-end encrypted"],
      [mdiKeyVariant, "Only you have the key"],
    ],
  },
  lock: { sign: mdiLock, labels: records },
  shield: {
    sign: mdiLock,
    labels: [
      [mdiCellphoneKey, "Second factor"],
      [mdiShieldCheck, "Protected"],
    ],
  },
  verification: {
    sign: mdiEmailCheck,
    labels: [
      [mdiNumeric, "Check your inbox"],
      [mdiCheckCircle, "It's you"],
    ],
  },
  teamInfo: {
    sign: mdiBadgeAccountHorizontal,
    labels: [
      [mdiAccount, "You"],
      [mdiAccountGroup, "Your team"],
    ],
  },
  singleVault: {
    sign: mdiCloudLock,
    labels: [
      [mdiAccount, "Personal"],
      [mdiAccountGroup, "Team"],
    ],
  },
  manyVaults: {
    sign: mdiCloudLock,
    labels: [
      [mdiAccount, "Personal"],
      [mdiSafeSquare, "Clients"],
      [mdiSafeSquare, "Projects"],
      [mdiSafeSquare, "Staging"],
      [mdiAccountGroup, "Team"],
    ],
  },
  invite: {
    sign: mdiAccountPlus,
    labels: [
      [mdiServer, "Shared hosts"],
      [mdiConsole, "Live terminals"],
      [mdiCodeBraces, "Team snippets"],
    ],
  },
  import: { sign: mdiImport, labels: records },
  otherPlatforms: { sign: mdiCellphoneLink, labels: devices, isLit: false },
  otherPlatformsActive: { sign: mdiCellphoneLink, labels: devices },
  emailUpdates: {
    sign: mdiEmailNewsletter,
    labels: [
      [mdiNewspaper, "News"],
      [mdiLightbulbOn, "Tips"],
      [mdiSafeSquare, "Vault reports"],
    ],
  },
  gift: {
    sign: mdiGift,
    labels: [
      [mdiCheckCircle, "Account"],
      [mdiCheckCircle, "Vault"],
      [mdiCheckCircle, "Sync"],
    ],
  },
};
