/**
 * Its computer may have begun with a message, and nobody can tell what came of it. After any other failure it is sure that
 * the message has not run and will not.
 */
export class UnconfirmedError extends Error {
  override readonly name = "UnconfirmedError";

  constructor(message: string | null = null, options?: ErrorOptions) {
    super(message ?? endUnknown, options);
  }
}

export const endUnknown =
  "电脑可能已开始执行这条消息，但没有回报结果。请到电脑上查看 / The computer may have begun with this message but has not said what came of it. Look on the computer.";
