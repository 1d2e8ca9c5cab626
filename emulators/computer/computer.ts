/*
 * Runs an emulated computer that reports to the relay and carries out the commands that arrive
 * there. What outlasts a run of the app (home folder, canvases, cards, IDs and current faults) is
 * made once in startComputer, while startApp builds questions, agents, voices and AppRun anew at
 * each restart. Commands enter through the run callback, which applies the faults first and then
 * hands over to doCommand. Agents and questions signal their changes through changed, and report
 * gathers the state to tell. The canvases of an earlier start are read back from the device's row.
 */
import type { BackendClient } from "#engine/backend/http/backend-client.ts";
import { parseDevice } from "#engine/remote/devices/parse-device.ts";
import { ComputerRelay } from "#engine/remote/relay/computer-relay.ts";
import { type RelayAccount, RelayConnection } from "#engine/remote/relay/relay-connection.ts";
import { requireValue } from "#engine/shared/async.ts";
import { sha256Hex } from "#engine/shared/bytes.ts";
import type { AgentPace, Workplace } from "./agents/agent.ts";
import { type AgentCanvas, Agents } from "./agents/agents.ts";
import { CloudCards } from "./agents/cloud-cards.ts";
import { Questions } from "./agents/questions.ts";
import { SideChats } from "./agents/side-chats.ts";
import { AppRun } from "./app-run.ts";
import { type ComputerFaults, noFaults } from "./computer-faults.ts";
import { describeComputer } from "./describe-computer.ts";
import { type ComputerParts, doCommand } from "./do-command.ts";
import { HomeFolder } from "./home/home-folder.ts";
import { MessageFiles } from "./home/message-files.ts";
import { createClaudePanels } from "./panels/claude-panels.ts";
import { createCodexPanels } from "./panels/codex-panels.ts";
import { VoiceConversations } from "./voice/voice-conversations.ts";

/** A computer with agents that the user's phones reach through the relay. */
export interface Computer {
  readonly home: HomeFolder;
  /** On top of what goes wrong already. For good, or for so many seconds. */
  misbehave(faults: Partial<ComputerFaults>, seconds?: number): void;
  /** Ends all faults. */
  behave(): void;
  /** The app there ends with all its work, and starts anew. */
  restart(): Promise<void>;
  close(): Promise<void>;
}

export interface ComputerOptions {
  readonly account: RelayAccount;
  /** Its home folder. A new one is filled with a small project. */
  readonly folder: string;
  readonly name?: string | undefined;
  /** Apps with the same machine run on one computer. Their name when absent. */
  readonly machine?: string | undefined;
  readonly profile?: "release" | "development" | undefined;
  readonly pace?: AgentPace | undefined;
  /** For users who ask an agent for a further computer. */
  readonly openAnother?: ((name: string) => void) | undefined;
}

const naturalPace: AgentPace = { firstMs: 800, activityMs: 900, charactersPerSecond: 150 };

export const startComputer = async ({
  account,
  folder,
  name = "Emulated computer",
  machine = name,
  profile = "release",
  pace = naturalPace,
  openAnother = () => undefined,
}: ComputerOptions): Promise<Computer> => {
  const userId = requireValue(await account.userId(), "A computer needs an account");
  const client = account.clientOf(userId);
  const connection = new RelayConnection(account);
  const relay = new ComputerRelay(connection);
  const cards = new CloudCards(client);
  const home = await HomeFolder.open(folder);
  // The same at every start.
  const machineId = await uuidFrom(`${userId} ${machine}`);
  // Two apps on one machine share machineId but not this ID, since only this text also holds the
  // profile and the name. The device's row is looked up by it, so another text here would lose the
  // canvases of earlier starts.
  const id = await uuidFrom(`${userId} ${machine} ${profile} ${name}`);
  const canvases = await recallCanvases(id, client, cards);
  let faults = noFaults;

  // Looks up running when called, so it must not be called before the first startApp has returned.
  // The given faults are laid over the current ones, and the rest stay as they are.
  const misbehave: Computer["misbehave"] = (more, seconds) => {
    faults = { ...faults, ...more };
    running.app.changed();
    if (seconds === undefined) return;
    // Only the faults named in this call end, and they go back to their values in noFaults. With {
    // isOffline: true } and 5 seconds, isOffline alone is reset after 5,000 ms.
    const former = Object.fromEntries(Object.entries(noFaults).filter(([fault]) => fault in more));
    // Without unref, a pending timer would keep the Node process alive.
    setTimeout(() => misbehave(former), seconds * 1_000).unref();
  };

  /** All that begins and ends with the app. */
  const startApp = () => {
    // The app is made last, since it needs the agents and questions, which in turn need this
    // function. So it must look up app late; a call before AppRun is made would throw.
    const changed = (): void => app.changed();
    const questions = new Questions(changed);
    const files = new MessageFiles(connection, userId, home);
    const workplace: Workplace = {
      home,
      pace,
      questions,
      changed,
      misbehave,
      openAnother,
      isOffline: () => faults.isOffline,
      restart: () => void restart(),
    };
    const agents = new Agents({ canvases, cards, workplace, files });
    const voices = new VoiceConversations();
    const parts: ComputerParts = {
      home,
      relay,
      client,
      userId,
      files,
      agents,
      questions,
      sideChats: new SideChats(pace.activityMs * 2),
      claudePanels: createClaudePanels(home),
      codexPanels: createCodexPanels(home),
      voices,
    };
    const app = new AppRun({
      id,
      name,
      relay,
      // A function, since misbehave replaces the whole object: a plain value would stay as it was
      // when the app started.
      faults: () => faults,
      report: () => ({
        ...describeComputer(!faults.isDisconnected),
        machineId,
        instance: { profile },
        canvases: agents.report(),
        questions: questions.report(),
      }),
      run: async (command) => {
        const { refusal, ignoredStops } = faults;
        if (refusal !== null) throw new Error(refusal);
        // Each ignored stop uses up one and does not reach the agents. With ignoredStops at 2, two
        // cancels get an empty result and the third is carried out.
        if (command.action === "cancel" && ignoredStops > 0) {
          misbehave({ ignoredStops: ignoredStops - 1 });
          return {};
        }
        const result = await doCommand(command, parts, faults);
        if (command.action === "prepare") misbehave({ isDisconnected: false });
        return result;
      },
    });
    return { app, agents, voices };
  };

  const endApp = async (): Promise<void> => {
    await running.app.end();
    running.voices.close();
    await running.agents.close("电脑上的应用已关闭 / The app on the computer was closed");
  };
  // running is replaced only after endApp is through, because endApp reads the old parts from it
  // up to its last step.
  const restart = async (): Promise<void> => {
    await endApp();
    running = startApp();
  };
  let running = startApp();

  return {
    home,
    misbehave,
    behave: () => misbehave(noFaults),
    restart,
    close: async () => {
      await endApp();
      await running.app.sayGoodbye();
    },
  };
};

/** What the computer has last told of itself is also its memory. Turns that it was at then have ended with it. */
const recallCanvases = async (
  id: string,
  client: BackendClient,
  cards: CloudCards,
): Promise<Map<string, AgentCanvas>> => {
  const { data } = await client.from("remote_agent_devices").select("*").eq("id", id);
  // Without a row, as at a first start, the list is empty and the computer begins with no
  // canvases.
  const canvases = parseDevice(data?.[0])?.snapshot.canvases ?? [];
  await cards.endLost(canvases.flatMap(({ activeNodeIds = [] }) => activeNodeIds));
  return new Map(
    canvases.map(({ id, engine = "codex", directory = "", settings, claudeSettings }) => [
      id,
      { id, engine, directory, settings, claudeSettings },
    ]),
  );
};

/**
 * Shapes the first 32 hex digits into a UUID, with the 13th replaced by the version 4 and the 17th
 * by the variant 8. A digest that begins 0123456789abcdef0123456789abcdef becomes
 * 01234567-89ab-4def-8123-456789abcdef.
 */
const uuidFrom = async (text: string): Promise<string> => {
  const digest = await sha256Hex(new TextEncoder().encode(text));
  return digest.replace(/^(.{8})(.{4}).(.{3}).(.{3})(.{12}).*$/, "$1-$2-4$3-8$4-$5");
};
