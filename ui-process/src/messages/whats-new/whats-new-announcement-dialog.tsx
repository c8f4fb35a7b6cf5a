/*
 * Presents the new features in a dialog, each with a title, a sentence and a looping recording.
 * The feature list drives the sections, and the one button leads to `acknowledge`, which marks the
 * news as seen, reports the dismissal and closes the dialog.
 */
import { useDispatch } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { markWhatsNewSeen, whatsNewPromotion } from "#shared/device-settings/whats-new.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import type { DialogProps } from "../../base/dialogs/dialog.tsx";
import { Button } from "../../kit/buttons/button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { DialogPanel, DialogPanelActions } from "../../kit/dialogs/dialog-panel.tsx";
import { Typography } from "../../kit/text/typography.tsx";

/**
 * Worked out once when the module loads; every platform but "mac" gets CTRL.
 */
const modifier = getEnvironment().platform === "mac" ? "CMD" : "CTRL";

/** One recording of each serves all platforms; `tools/record-whats-new.ts` makes them. */
const features = [
  {
    media: "tabbed-navigation",
    title: "Tabbed navigation",
    description: "New navigation to boost your productivity.",
  },
  {
    media: "command-palette",
    title: "Command Palette",
    description: `Use ${modifier}+J to jump between your tabs and ${modifier}+T to start a new connection.`,
  },
  {
    media: "keychain",
    title: "Keychain in the Vault",
    description: "Keychain is moved to the Vault tab, so all your data is now consolidated in one place.",
  },
];

/**
 * `flexShrink: 0` keeps the sections at their full height instead of squeezing them into the
 * panel. The first recording is cropped to its top 180 pixels, while the others keep their
 * proportions.
 */
const useStyles = defineStyles()({
  content: {
    alignItems: "center",
    gap: 20,
    scrollbarWidth: "none",
    textAlign: "center",
    "& > *": { flexShrink: 0 },
  },
  section: {
    display: "flex",
    flexDirection: "column",
    gap: 10,
    width: 640,
    maxWidth: "100%",
    "&:first-of-type video": { height: 180, objectFit: "cover", objectPosition: "top" },
  },
  video: {
    width: "100%",
    borderRadius: "var(--corner-radius-medium)",
    outline: "1px solid var(--border-basic)",
  },
});

export function WhatsNewAnnouncementDialog({ closeDialog }: DialogProps<void>) {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const acknowledge = () => {
    markWhatsNewSeen();
    dispatch(analytics("promotionDismissed", whatsNewPromotion));
    closeDialog();
  };
  // `media` is the React key as well as the name of both the .mp4 and its .webp poster, so it must
  // be unique and match the two files. The videos are muted because browsers commonly refuse to
  // autoplay sound.
  const content = (
    <>
      <Typography variant="h1">What’s New</Typography>
      {features.map(({ media, title, description }) => (
        <section key={media} className={classes.section}>
          <Typography variant="h3">{title}</Typography>
          <Typography color="secondary">{description}</Typography>
          <video
            autoPlay
            loop
            muted
            className={classes.video}
            src={new URL(`./media/${media}.mp4`, import.meta.url).href}
            poster={new URL(`./media/${media}.webp`, import.meta.url).href}
          />
        </section>
      ))}
    </>
  );
  // With the focus on the button from the start, Enter is enough to acknowledge.
  const button = (
    <Button color="accent" autoFocus onClick={acknowledge}>
      Got it!
    </Button>
  );
  return (
    <DialogPanel
      ariaLabel="What’s New"
      size={{ width: 720, height: 540 }}
      content={content}
      slotProps={{ content: { className: classes.content } }}
      actions={<DialogPanelActions end={button} />}
    />
  );
}
