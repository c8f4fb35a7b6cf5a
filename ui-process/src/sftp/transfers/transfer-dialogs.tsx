import { useState } from "react";
import type { TransferQuestion } from "#shared/files/transfer.ts";
import { type ActionButton, defineStyles, MessageDialog, Switcher } from "../../kit/index.ts";
import { AreaDialog } from "../area-dialog.tsx";
import type { FileExistsQuestion, TransferErrorQuestion } from "./transfer-questions.ts";

const useStyles = defineStyles()({
  left: { marginRight: "auto" },
  forAll: { display: "flex", gap: 6, marginTop: 20 },
});

export function TransferDialog({ question }: { question: FileExistsQuestion | TransferErrorQuestion }) {
  return (
    <AreaDialog width={560}>
      {question.kind === "transferError" ? (
        <TransferErrorDialog key={question.id} {...question} />
      ) : question.subject.doubt ? (
        <DoubtfulReplacementDialog key={question.id} {...question} />
      ) : (
        <FileExistsDialog key={question.id} {...question} />
      )}
    </AreaDialog>
  );
}

function FileExistsDialog({ subject: { text, isSingle, isDirectory }, answer, stop }: FileExistsQuestion) {
  const { classes } = useStyles();
  const [forAll, setForAll] = useState(false);
  const buttons: ActionButton[] = [
    { label: "Stop", color: "destructive", className: classes.left, onClick: stop },
    { label: "Skip", variant: "ghost", onClick: () => answer({ behavior: "skip", forAll }) },
    { label: "Replace", onClick: () => answer({ behavior: "replace", forAll }) },
    { label: "Duplicate", color: "accent", onClick: () => answer({ behavior: "duplicate", forAll }) },
  ];
  if (isDirectory) buttons.push({ label: "Merge", onClick: () => answer({ behavior: "merge", forAll }) });
  return (
    <MessageDialog title="File already exists" onClose={stop} actionButtons={buttons}>
      An item named "{text}" already exists in this location.
      <br />
      Do you want to replace it with the one you are moving?
      {!isSingle && (
        <Switcher label="Apply to All" className={classes.forAll} checked={forAll} onChange={setForAll} />
      )}
    </MessageDialog>
  );
}

const doubts = {
  partsSkipped: {
    title: "The new folder is not complete",
    text: ({ text: name }: TransferQuestion) =>
      `Parts of "${name}" were skipped. Do you want to delete the old folder and put the new one in its place?`,
    keep: "Keep old folder",
    replace: "Replace",
  },
  changedByOthers: {
    title: "The file has changed on the host",
    text: ({ text: name, place }: TransferQuestion) =>
      `Since you opened ${name} (${place}), it has been changed or removed on the host. Do you want to replace it with your version?`,
    keep: "Cancel",
    replace: "Replace",
  },
};

/** Asks again about a replacement that the user has already chosen. */
function DoubtfulReplacementDialog({ subject, answer }: FileExistsQuestion) {
  const { title, text, keep, replace } = doubts[subject.doubt!];
  const keepOld = () => answer({ behavior: "skip", forAll: false });
  return (
    <MessageDialog
      title={title}
      text={text(subject)}
      onClose={keepOld}
      actionButtons={[
        { label: keep, variant: "ghost", onClick: keepOld },
        {
          label: replace,
          color: "destructive",
          onClick: () => answer({ behavior: "replace", forAll: false }),
        },
      ]}
    />
  );
}

/** Goes through the failures one by one. All before the current one have been skipped. */
function TransferErrorDialog({ subject: items, answer, stop }: TransferErrorQuestion) {
  const { classes } = useStyles();
  const [index, setIndex] = useState(0);
  const skipFirst = (count: number) => answer({ skippedItems: items.slice(0, count) });
  return (
    <MessageDialog
      title="Error during transfer"
      titleColor="error"
      text={`${items[index]?.error || "Error!!!"} What do you want to do?`}
      onClose={() => answer(null)}
      actionButtons={[
        { label: "Cancel transfer", color: "destructive", className: classes.left, onClick: stop },
        {
          label: "Skip all",
          variant: "ghost",
          onClick: () => answer({ skippedItems: items.slice(0, index), isSkipAll: true }),
        },
        {
          label: "Skip",
          variant: "ghost",
          onClick: () => (index + 1 < items.length ? setIndex(index + 1) : skipFirst(items.length)),
        },
        { label: "Retry", color: "accent", onClick: () => skipFirst(index) },
      ]}
    />
  );
}
