import { dialogPromisify } from "../../base/dialogs/dialog-promisify.tsx";
import { Bar } from "../../kit/dialogs/bar.tsx";
import { withStyleWrapper } from "../../kit/dialogs/dialog-frames.tsx";
import { Margin } from "../../kit/layout/small-frames.tsx";
import { OTPToken, type OTPTokenProps } from "./otp-token.tsx";

interface CodeDialogProps extends Pick<OTPTokenProps, "submitCallback"> {
  onOk(code: string): void;
  onClose(): void;
}

function CodeDialog({ submitCallback, onOk, onClose }: CodeDialogProps) {
  const submit = async (code: string) => {
    await submitCallback(code);
    onOk(code);
  };
  return (
    <>
      <Bar
        title="Enter verification code"
        color="primary"
        endAdornment="close"
        onEndAdornmentClick={onClose}
      />
      <Margin top={25} right={30} bottom={30} left={30}>
        <OTPToken submitCallback={submit} />
      </Margin>
    </>
  );
}

/**
 * For a request that was refused with status 487: `submitCallback` repeats it with the code. Gives the code that was
 * accepted, or rejects with `UserCancelDialogueError`.
 */
export const OTPTokenDialog = dialogPromisify.promisify(withStyleWrapper(CodeDialog));
