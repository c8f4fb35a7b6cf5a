import {
  EnvelopeEmblem,
  SharedTerminalEmblem,
  SparklesEmblem,
  TeamEmblem,
  VaultEmblem,
} from "../../kit/icons/emblems.tsx";

const unlock = {
  title: "Unlock your vault",
  description: "Log in to Vellmar to unlock your encrypted\ncloud vault",
};

const ai = {
  title: "Enable AI in Vellmar",
  description: "Generate Snippets and convert text to shell\ncommands in the terminal with AI.",
};

const multiplayer = {
  title: "Enable Multiplayer in Vellmar",
  description: "Share a terminal session with your teammates to troubleshoot together",
};

/** What the first two steps say, by what the user has come for. */
export const flowVariants = {
  vaults: {
    startPicture: VaultEmblem,
    emailPicture: VaultEmblem,
    signUp: {
      title: "Set up your vault",
      description:
        "Back up your connections and credentials in an encrypted cloud\nvault and access them on all your devices",
    },
    logIn: unlock,
  },
  aiPower: { startPicture: SparklesEmblem, emailPicture: EnvelopeEmblem, signUp: ai, logIn: ai },
  terminalSharing: {
    startPicture: SharedTerminalEmblem,
    emailPicture: EnvelopeEmblem,
    signUp: multiplayer,
    logIn: multiplayer,
  },
  backUpAndSync: {
    startPicture: VaultEmblem,
    emailPicture: VaultEmblem,
    signUp: {
      title: "Create account to set up your cloud vault",
      description:
        "Backup, sync all your data in an encrypted cloud vault and access it from your mobile and desktop",
    },
    logIn: unlock,
  },
  shareAndInvite: {
    startPicture: TeamEmblem,
    emailPicture: EnvelopeEmblem,
    signUp: {
      title: "Create account\nto set up your team vault",
      description:
        "Backup, sync all your data in an encrypted cloud vault and access it from \nyour mobile and desktop",
    },
    logIn: unlock,
  },
};

export type FlowVariant = keyof typeof flowVariants;
