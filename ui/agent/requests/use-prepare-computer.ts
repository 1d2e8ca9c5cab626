/*
 * Asks a computer to set up one agent, and reports whether that is under way and how it failed.
 * `prepare` sends a "prepare" request through `pollRemoteCommand`, with failure texts chosen for
 * the engine, and `useScopedRequest` holds the busy and error state that the hook passes on.
 */
import { remoteFailures } from "#engine/language/failures/remote-failures.ts";
import type { AgentEngine } from "#engine/remote/commands/envelope.ts";
import type { RemoteDevice } from "#engine/remote/devices/device-records.ts";
import { failureText } from "#engine/shared/failures.ts";
import { useScopedRequest } from "#ui/shared/requests/use-scoped-request.ts";
import { agentNames } from "../agent-names.ts";
import { pollRemoteCommand } from "./poll-remote-command.ts";

export interface ComputerPreparation {
  /** Has the computer set its agent up and connect it. Whether that can work then shows in the computer's report. */
  readonly prepare: () => void;
  readonly connecting: boolean;
  /** As thrown; it is shown through `translateError`. */
  readonly error: string | null;
}

export const usePrepareComputer = (
  device: RemoteDevice | null | undefined,
  engine: AgentEngine = "codex",
): ComputerPreparation => {
  // The key names the engine, the device and its epoch, as in "codex/d1/3", so a change in any of
  // them makes another scope. Without a device it is empty.
  const request = useScopedRequest(device ? `${engine}/${device.id}/${device.epoch}` : "", { oneAtATime: true });
  const prepare = (): void => {
    if (!device) return;
    const { codexNotConnected, claudeNotConnected } = remoteFailures;
    const texts = {
      timedOut: failureText(remoteFailures.connectionOverdue, { agent: agentNames[engine] }),
      unlisted: failureText(remoteFailures.connectionUnlisted),
      failed: failureText(engine === "codex" ? codexNotConnected : claudeNotConnected),
    };
    // Success itself is the answer: `readAnswer` returns `true` because `undefined` would count as
    // a failure, and the value is then ignored. The engine is sent only when it is not "codex".
    void request.run(
      (signal) =>
        pollRemoteCommand(
          device,
          { action: "prepare", ...(engine !== "codex" && { engine }) },
          { readAnswer: () => true, texts, signal },
        ),
      () => undefined,
    );
  };
  return { prepare, connecting: request.busy, error: request.error };
};
