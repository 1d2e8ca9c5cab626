/*
 * Turns one remote command into calls on the computer's parts and shapes what they give into the
 * result for the phone. doCommand chooses by action; browsing goes on to browse, which chooses
 * again by the fields that the command carries. The small helpers at the end fill in what a
 * command leaves out, from the canvas that the agents know or from fixed defaults. An error from a
 * part is not caught here and reaches the caller. Nothing is kept between calls except in the
 * parts themselves.
 */
import type { RemoteCommandResult } from "#engine/remote/commands/command-result.ts";
import type { RemoteCommand } from "#engine/remote/commands/envelope.ts";
import { wait } from "#engine/shared/async.ts";
import { newId } from "#engine/shared/identifiers.ts";
import type { AgentCanvas, Agents } from "./agents/agents.ts";
import type { Questions } from "./agents/questions.ts";
import type { SideChats } from "./agents/side-chats.ts";
import type { Message } from "./agents/turn.ts";
import { browseClaude } from "./browse/browse-claude.ts";
import { browseHistory } from "./browse/codex-history.ts";
import { findReferences } from "./browse/find-references.ts";
import { listFolders } from "./browse/list-folders.ts";
import type { ComputerFaults } from "./computer-faults.ts";
import { projectPath } from "./home/home-folder.ts";
import type { MessageFiles } from "./home/message-files.ts";
import { type TransferPlace, transferFile } from "./home/transfer-file.ts";
import type { ClaudePanels } from "./panels/claude-panels.ts";
import type { CodexPanels } from "./panels/codex-panels.ts";
import type { VoiceConversations } from "./voice/voice-conversations.ts";

/** What a computer has to do commands with. */
export interface ComputerParts extends TransferPlace {
  readonly files: MessageFiles;
  readonly agents: Agents;
  readonly questions: Questions;
  readonly sideChats: SideChats;
  readonly claudePanels: ClaudePanels;
  readonly codexPanels: CodexPanels;
  readonly voices: VoiceConversations;
}

export const doCommand = async (
  command: RemoteCommand,
  parts: ComputerParts,
  faults: ComputerFaults,
): Promise<RemoteCommandResult> => {
  const { agents, questions, sideChats } = parts;
  const { action, canvasId, inputId = "", questionId = "", sideChat } = command;
  // Not a default in the destructuring above, as that would let null through.
  const nodeId = command.nodeId ?? "";
  switch (action) {
    case "start":
    case "send":
      return { nodeId: (await agents.begin(canvasFor(command, agents), command.nodeId, messageOf(command))).id };
    case "steer":
    case "queue":
      // The phone's own ID for the input is kept when there is one, so that a later append-input
      // or remove-input can name it.
      await agents.add(nodeId, { ...messageOf(command), id: command.clientInputId ?? newId(), mode: action });
      return {};
    case "append-input":
      return { appendStatus: agents.join(inputId) ? "accepted" : "queued" };
    case "remove-input":
      agents.remove(inputId);
      return {};
    case "resume-queue":
      return { nodeId: (await agents.resume(nodeId)).id };
    case "cancel": {
      const status = agents.stop(nodeId);
      // The result names a status only when the turn is no longer streaming. An unknown status and
      // "streaming" both give an empty result.
      return status && status !== "streaming" ? { stopStatus: status } : {};
    }
    case "answer": {
      const { images, note } = await parts.files.receive(command.attachments ?? [], directoryOf(canvasId, agents));
      // Images are told by name, as "- tide.png", and other files by the lines that MessageFiles
      // wrote about where they lie.
      const attached = [...images.map(({ name }) => `- ${name}`), ...note];
      const { set, late } = questions.answer(questionId, command.answers, attached);
      // late is null when the answer needs no further message. Otherwise it is the text of one,
      // added to the node of the question set: as a steer if the set asks for that, else in the
      // queue.
      if (late === null) return { nodeId: set.nodeId };
      const mode = set.answerDelivery === "steer" ? "steer" : "queue";
      return { nodeId: await agents.add(set.nodeId, { id: newId(), mode, text: late }) };
    }
    case "side-chat":
      return sideChat ? { sideChat: sideChats.do(sideChat, command) } : {};
    case "transfer":
      return { file: await transferFile(parts, command, directoryOf(canvasId, agents), faults.spoiledFiles) };
    case "prepare":
      // The caller ends the disconnected state only after this returns, so the computer takes a
      // second to come back.
      await wait(1_000);
      return {};
    case "browse":
      return await browse(command, parts, faults);
    case "command": {
      // A directory in the command goes before that of the canvas.
      const { commandPanel, directory = directoryOf(canvasId, agents) } = command;
      if (commandPanel?.command === "voice") {
        const call = { agents, canvas: canvasFor(command, agents), nodeId: command.nodeId };
        return { commandPanel: await parts.voices.do(commandPanel, call, faults.voice) };
      }
      const place = { directory, isOdd: faults.isOdd };
      return { commandPanel: commandPanel && (await parts.codexPanels(commandPanel, place)) };
    }
    case "settings":
      return {};
  }
};

/**
 * The first field present decides, in the order Claude, session history, mentions. With none of
 * them, folders are listed, and for that the command's own directory counts, not that of the
 * canvas.
 */
const browse = async (
  command: RemoteCommand,
  { home, client, agents, claudePanels: panels }: ComputerParts,
  { isOdd }: ComputerFaults,
): Promise<RemoteCommandResult> => {
  const { claudeBrowse, sessionHistory, mentionQuery, canvasId, offset } = command;
  const { directory = directoryOf(canvasId, agents) } = command;
  if (claudeBrowse) return { claudeBrowse: await browseClaude(claudeBrowse, { home, panels, isOdd }) };
  if (sessionHistory) return { sessionHistory: await browseHistory(sessionHistory, { client, agents, isOdd }) };
  if (mentionQuery) return { mentions: await findReferences(home, { directory, query: mentionQuery.query, isOdd }) };
  return { directory: await listFolders(home, command.directory ?? "", offset) };
};

/**
 * A canvas that the agents don't know yet falls back to the demo project.
 */
const directoryOf = (canvasId: string, agents: Agents): string =>
  agents.canvases.get(canvasId)?.directory ?? projectPath;

/** The canvas as it is from now on: a message may bring other settings. */
const canvasFor = (
  { canvasId, engine = "codex", directory = projectPath, settings, claudePermissionMode, fast }: RemoteCommand,
  agents: Agents,
): AgentCanvas => {
  // For a known canvas its own engine and directory hold, whatever the command says. The command's
  // values count only for a new one.
  const canvas = agents.canvases.get(canvasId) ?? { id: canvasId, engine, directory };
  // Merged key by key: a stored model with effort "medium" and a command that brings only effort
  // "high" give the same model with "high".
  if (canvas.engine === "codex") return { ...canvas, settings: { ...canvas.settings, ...settings } };
  // For Claude, only model and effort carry over from the canvas. Permission mode and fast come
  // from this command alone, so without a mode it is "default" again.
  const { model, effort } = { ...canvas.claudeSettings, ...settings };
  return { ...canvas, claudeSettings: { model, effort, permissionMode: claudePermissionMode ?? "default", fast } };
};

/**
 * Gathers what came beside the text as remarks, in a fixed order. A goal "Add a chart" together
 * with fast gives "Goal: Add a chart" and then "Fast".
 */
const messageOf = (command: RemoteCommand): Message => {
  const { text = "", attachments, turnCommand, codexMentions = [], claudeMentions = [], goal, fast } = command;
  const remarks = [
    ...[...codexMentions, ...claudeMentions].map(({ kind, path }) => `${kind}: ${path}`),
    ...(goal ? [`Goal: ${goal.objective}`] : []),
    ...(fast ? ["Fast"] : []),
    ...(command.claudeResumeSessionId ? [`Session: ${command.claudeResumeSessionId}`] : []),
  ];
  return { text, attachments, turnCommand, remarks };
};
