/*
 * Starts the Codex turns that come from a command rather than a message: init, compact and review.
 * Init and compact pass the guard, ask the user and go on to `start`; a review comes from its
 * dialog straight to `start`. There the guard is asked again before anything is sent. Refusals are
 * thrown as errors worded for the user, while a declined question just resolves to false.
 */
import { remoteFailures } from "#engine/language/failures/remote-failures.ts";
import { pickText } from "#engine/language/language-store.ts";
import type { ReviewTarget, TurnCommand } from "#engine/remote/commands/envelope.ts";
import { createError } from "#engine/shared/failures.ts";
import { appStore } from "#ui/store/app-store.ts";
import type { SendResult } from "#ui/store/sending/send-types.ts";
import { assertIdle, confirmHere, hasCompany } from "../../agent/commands/command-guards.ts";
import { agentTargetStore } from "../../agent/target/agent-target.ts";
import { selectedCard } from "../../draft/canvas-facts.ts";
import { codexOptions } from "../codex-choices.ts";
import { submitTurnCommand, takesCodexMessages } from "../codex-mode.ts";
import { assertConnected } from "./selected-codex.ts";

/** Hears of what was sent. */
export type OnSent = ((sent: SendResult) => void) | undefined;

/** Fails with the reason why Codex cannot be given a command of this kind now. */
export const assertCodexCommandReady = (): void => {
  // The order decides which reason the user reads when several apply: the connection, then a
  // running task, then the draft, then the age of the app.
  assertConnected();
  assertIdle();
  // These belong to the next message, so a command does not go out while they wait.
  if (hasCompany() || codexOptions()?.toggles.goal) {
    throw new Error(
      pickText("请先移除附件、引用并关闭 Goal。", "Remove attachments and references, and turn off Goal first."),
    );
  }
  // A computer that does not report this ability counts as one without it.
  if (!agentTargetStore.getState().target?.device?.snapshot.turnCommands) {
    throw new Error(
      pickText("请更新执行电脑以支持审查和压缩。", "Update the execution computer to support review and compact."),
    );
  }
};

export const runCodexInit = async (typed: string, onSent: OnSent): Promise<unknown> => {
  assertCodexCommandReady();
  // "/init docs" fails here, before any question is asked.
  if (typed) throw createError(remoteFailures.commandTakesNothing, { command: "/init" });
  const question = pickText(
    "让 Codex 检查当前项目并创建或完善 AGENTS.md？",
    "Ask Codex to inspect this project and create or improve AGENTS.md?",
  );
  // A no ends the chain with false, and `start` is never called.
  return (await confirmHere(question, pickText("生成", "Generate"))) && start({ type: "init" }, onSent);
};

export const runCodexCompact = async (typed: string, onSent: OnSent): Promise<unknown> => {
  assertCodexCommandReady();
  if (typed) {
    throw new Error(pickText("Codex /compact 不接受附加指令。", "Codex /compact does not accept extra instructions."));
  }
  // There must be a context to compact; init has no such check of its own.
  if (!selectedCard(appStore.getState())) {
    throw new Error(pickText("请先选择要压缩的会话方框。", "Select a conversation card to compact."));
  }
  const question = pickText(
    "压缩所选方框的上下文，并在后面新建压缩结果方框？",
    "Compact the selected context and create a result card after it?",
  );
  return (await confirmHere(question, pickText("压缩", "Compact"))) && start({ type: "compact" }, onSent);
};

export const startCodexReview = (target: ReviewTarget, onSent: OnSent): Promise<void> =>
  start({ type: "review", target }, onSent);

const start = async (command: TurnCommand, onSent: OnSent): Promise<void> => {
  // Since the guard was asked, a question or a dialog may have stood for long.
  assertCodexCommandReady();
  // The guard covers the connection and the draft, but not whether a model, a directory and a
  // conversation are there to send with.
  if (!takesCodexMessages()) {
    throw new Error(
      pickText(
        "请先选择可用模型、工作目录和会话。",
        "Select an available model, working directory and conversation first.",
      ),
    );
  }
  // An empty result means that nothing was started. It becomes an error, so that `onSent` hears
  // only of real sends.
  const sent = await submitTurnCommand(command);
  if (!sent) {
    throw new Error(
      pickText("命令未启动，请检查连接后重试。", "Command did not start. Check the connection and retry."),
    );
  }
  onSent?.(sent);
};
