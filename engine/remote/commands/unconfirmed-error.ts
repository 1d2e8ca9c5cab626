/**
 * A message that its computer may have begun with, though nobody can tell. After any other failure it is sure that the
 * message has not run and will not.
 */
export class UnconfirmedError extends Error {
  override readonly name = "UnconfirmedError";

  constructor(cause?: unknown) {
    super(
      "电脑可能已开始执行这条消息，但没有回报结果。请到电脑上查看 / The computer may have begun with this message but has not said what came of it. Look on the computer.",
      { cause },
    );
  }
}
