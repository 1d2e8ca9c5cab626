import { type RemoteAttachment, validateAttachments } from "#engine/context/attachments/agent-attachments.ts";
import { remoteFailures } from "#engine/language/failures/remote-failures.ts";
import { failureText } from "#engine/shared/failures.ts";
import { isUuid } from "#engine/shared/identifiers.ts";
import { isPlainObject, type PlainObject, plainObject } from "#engine/shared/plain-data.ts";
import { normalizeClaudeEffort, validateClaudeSelection } from "./agent-models.ts";
import { validateClaudeBrowseRequest } from "./claude-commands.ts";
import { type CommandPanelRequest, validateCommandPanelRequest } from "./codex-panels.ts";
import {
  agentEngines,
  type CodexGoal,
  type CodexReference,
  codexReferenceKinds,
  collaborationModes,
  liveInputActions,
  type MentionQuery,
  maxRemoteTextLength,
  messageActions,
  permissionModes,
  type RemoteAction,
  type RemoteCommand,
  type RemoteSettings,
  referenceLengths,
  remoteActions,
  type SessionHistoryRequest,
  type SideChatRequest,
  sideChatOperations,
  type TurnCommand,
  turnActions,
} from "./envelope.ts";
import { isLocalFilePath } from "./local-paths.ts";
import {
  maxReferences,
  validateClaudeReferences,
  validateGoal,
  validateSessionHistoryRequest,
  validateTurnCommand,
} from "./validate-requests.ts";
import { assert, isOneOf, isPlainText, isWholeNumber } from "./value-checks.ts";

/** Of a whole command as JSON. */
const maxCommandLength = 60_000;
const maxSideChatTextLength = 32_000;

/**
 * A copy of the command with its known fields alone, in a fixed order. Fails with the text of the first rule that it
 * breaks. The order of the rules is fixed too: they stand here, and below, as they run.
 */
export const validateRemoteCommand = (value: unknown): RemoteCommand => {
  assert(isPlainObject(value), "Invalid remote command");
  const engine = checkEngine(value);
  const claudePermissionMode = checkClaudePermissions(value);
  assert(engine !== "claude-code" || isAction(value, actionsOfClaude), "Unsupported Claude Code command");
  const mentionQuery = checkMentionQuery(value);
  const codexMentions = checkCodexMentions(value);
  const claudeMentions = checkClaudeMentions(value);
  const sessionHistory = checkSessionHistory(value);
  const claudeBrowse = checkClaudeBrowse(value);
  const claudeResumeSessionId = checkClaudeSession(value);

  const { id, deviceId, epoch, canvasId, nodeId, action } = value;
  assert(isUuid(id) && isUuid(deviceId) && isUuid(epoch) && isUuid(canvasId), "Invalid remote identifier");
  const deliveryCommandId = checkOwnId(value, "deliveryCommandId", ["cancel"], "Invalid delivery cancellation");
  assert(nodeId === null || isUuid(nodeId), "Invalid remote node");
  assert(isOneOf(remoteActions, action), "Unsupported remote action");
  const sideChat = checkSideChat(value);
  assert(action !== "resume-queue" || engine === "claude-code", "Only Claude Code resumes paused queues");
  assert(JSON.stringify(value).length <= maxCommandLength, failureText(remoteFailures.commandTooLarge));

  const attachments = checkAttachments(value);
  const text = checkText(value, attachments);
  assert(nodeId || deliveryCommandId || isAction(value, actionsWithoutCard), "Select a remote turn");
  const inputActions = ["remove-input", "append-input"] as const;
  assert(!isAction(value, inputActions) || isUuid(value.inputId), "Invalid queued input");
  const clientInputId = checkOwnId(value, "clientInputId", liveInputActions, "Invalid live input ID");
  const inputId = checkOwnId(value, "inputId", inputActions, "Unexpected queued input");
  const questionId = isUuid(value.questionId) ? value.questionId : undefined;
  assert(action !== "answer" || questionId, "Invalid question");
  const source = checkSource(value);

  const settings = checkSettings(value);
  assert(nodeId === null || !isAction(value, ["start", "prepare", "browse"]), "New sessions must not have a parent");
  const { directory, offset, fast } = value;
  assert(
    directory === undefined || (isAction(value, ["start", "browse", "command"]) && isPlainText(directory, 4_096)),
    "Invalid working directory",
  );
  assert(offset === undefined || (action === "browse" && isWholeNumber(offset)), "Invalid directory offset");
  assert(fast === undefined || (isAction(value, turnActions) && typeof fast === "boolean"), "Invalid Fast option");
  const goal = checkGoal(value);
  const turnCommand = checkTurnCommand(value, attachments, goal);
  const commandPanel = checkCommandPanel(value);

  return {
    sessionHistory,
    codexMentions,
    mentionQuery,
    sideChat,
    turnCommand,
    commandPanel,
    claudeMentions,
    claudeBrowse,
    claudeResumeSessionId,
    engine,
    claudePermissionMode,
    id,
    deviceId,
    epoch,
    canvasId,
    deliveryCommandId,
    nodeId,
    action,
    text,
    attachments,
    clientInputId,
    inputId,
    source,
    questionId,
    answers: value.answers,
    settings,
    directory,
    offset,
    fast,
    goal,
  };
};

const actionsWithoutCard = ["command", "send", "start", "prepare", "browse"] as const satisfies readonly RemoteAction[];
const actionsOfClaude = [
  ...messageActions,
  "side-chat",
  "cancel",
  "prepare",
  "browse",
  "append-input",
  "remove-input",
  "resume-queue",
  "answer",
  "transfer",
] as const satisfies readonly RemoteAction[];

const isAction = ({ action }: PlainObject, actions: readonly RemoteAction[]): boolean =>
  isOneOf<unknown>(actions, action);

const checkEngine = ({ engine }: PlainObject): RemoteCommand["engine"] => {
  assert(engine === undefined || isOneOf(agentEngines, engine), "Unsupported agent engine");
  return engine;
};

const checkClaudePermissions = ({ engine, claudePermissionMode, settings }: PlainObject): string | undefined => {
  if (claudePermissionMode === undefined) return undefined;
  assert(engine === "claude-code", "Unexpected Claude Code permissions");
  return validateClaudeSelection(plainObject(settings).model ?? "sonnet", claudePermissionMode);
};

const checkMentionQuery = (command: PlainObject): MentionQuery | undefined => {
  if (command.mentionQuery === undefined) return undefined;
  const { query, existingSession } = plainObject(command.mentionQuery);
  const isQuery = typeof query === "string" && query.length <= 256 && typeof existingSession === "boolean";
  assert(isQuery && command.engine !== "claude-code" && command.action === "browse", "Invalid mention search");
  return { query, existingSession };
};

const checkCodexMentions = (command: PlainObject): readonly CodexReference[] | undefined => {
  const { engine, codexMentions } = command;
  if (codexMentions === undefined) return undefined;
  assert(
    engine !== "claude-code" &&
      isAction(command, messageActions) &&
      Array.isArray(codexMentions) &&
      codexMentions.length <= maxReferences,
    "Invalid Codex references",
  );
  return codexMentions.map((item: unknown) => {
    const { kind, name, path } = plainObject(item);
    assert(
      isOneOf(codexReferenceKinds, kind) &&
        typeof name === "string" &&
        name.length <= referenceLengths.codex.name &&
        isPlainText(path, referenceLengths.codex.path),
      "Invalid Codex reference",
    );
    return { kind, name, path };
  });
};

const checkClaudeMentions = (command: PlainObject): RemoteCommand["claudeMentions"] => {
  const { engine, claudeMentions } = command;
  if (claudeMentions === undefined) return undefined;
  assert(engine === "claude-code" && isAction(command, turnActions), "Invalid Claude references action");
  return validateClaudeReferences(claudeMentions);
};

const checkSessionHistory = (command: PlainObject): SessionHistoryRequest | undefined => {
  const { engine, action, sessionHistory, claudeBrowse, mentionQuery } = command;
  if (sessionHistory === undefined) return undefined;
  const isAlone = claudeBrowse === undefined && mentionQuery === undefined;
  assert(engine !== "claude-code" && action === "browse" && isAlone, "Invalid session history action");
  validateSessionHistoryRequest(sessionHistory);
  return sessionHistory;
};

const checkClaudeBrowse = ({ engine, action, claudeBrowse }: PlainObject): RemoteCommand["claudeBrowse"] => {
  if (claudeBrowse === undefined) return undefined;
  assert(engine === "claude-code" && action === "browse", "Invalid Claude browser action");
  return validateClaudeBrowseRequest(claudeBrowse);
};

const checkClaudeSession = ({ engine, action, claudeResumeSessionId }: PlainObject): string | undefined => {
  if (claudeResumeSessionId === undefined) return undefined;
  const isStart = engine === "claude-code" && action === "start";
  assert(isStart && isUuid(claudeResumeSessionId), "Invalid Claude session");
  return claudeResumeSessionId;
};

/** An optional id that only some actions may carry. */
const checkOwnId = (
  command: PlainObject,
  field: keyof RemoteCommand,
  actions: readonly RemoteAction[],
  message: string,
): string | undefined => {
  const id = command[field];
  if (id === undefined) return undefined;
  assert(isAction(command, actions) && isUuid(id), message);
  return id;
};

const checkSideChat = (command: PlainObject): SideChatRequest | undefined => {
  const { action, sideChat, text } = command;
  if (action !== "side-chat") {
    assert(sideChat === undefined, "Unexpected side chat request");
    return undefined;
  }
  const { id, operation } = plainObject(sideChat);
  assert(isUuid(id) && isOneOf(sideChatOperations, operation), "Invalid side chat request");
  if (operation === "send") {
    const isMessage = typeof text === "string" && text.trim() && text.length <= maxSideChatTextLength;
    assert(isMessage, "Enter 1–32000 characters");
  } else {
    assert(text === undefined, "Unexpected side chat text");
  }
  return { id, operation };
};

const checkAttachments = (command: PlainObject): readonly RemoteAttachment[] | undefined => {
  if (command.attachments === undefined) return undefined;
  const attachments = validateAttachments(command.attachments);
  assert(isAction(command, [...messageActions, "answer"]), "Attachments require a message action");
  const areImages = attachments.every(({ kind }) => kind === "image");
  assert(areImages || !isAction(command, liveInputActions), "Live input only supports images");
  return attachments;
};

const checkText = (command: PlainObject, attachments: readonly RemoteAttachment[] = []): string | undefined => {
  const text = typeof command.text === "string" ? command.text : undefined;
  if (isAction(command, messageActions)) {
    const isMessage = text !== undefined && (text.trim() || attachments.length > 0);
    assert(isMessage && text.length <= maxRemoteTextLength, "Enter 1–16000 characters");
  }
  return text;
};

const checkSource = ({ action, source }: PlainObject): string | undefined => {
  if (action !== "transfer") {
    assert(source === undefined, "Unexpected file path");
    return undefined;
  }
  assert(typeof source === "string" && isLocalFilePath(source), "Invalid file path");
  return source;
};

const checkSettings = (command: PlainObject): RemoteSettings | undefined => {
  const { engine, action, nodeId, settings, commandPanel } = command;
  const panel = plainObject(commandPanel);
  const startsVoice = action === "command" && panel.command === "voice" && panel.action === "enable" && nodeId === null;
  const { model, effort, permissionMode, collaborationMode } = plainObject(settings);
  if (settings !== undefined) {
    const isAllowed = startsVoice || isAction(command, [...turnActions, "settings"]);
    assert(isAllowed && isPlainObject(settings), "Invalid remote settings");
  }
  assert(
    collaborationMode === undefined || isOneOf(collaborationModes, collaborationMode),
    "Invalid collaboration mode",
  );
  assert(model === undefined || (typeof model === "string" && model && model.length <= 200), "Invalid model");
  assert(effort === undefined || (typeof effort === "string" && effort.length <= 40), "Invalid effort");
  assert(permissionMode === undefined || isOneOf(permissionModes, permissionMode), "Invalid permissions");
  if (engine === "claude-code") normalizeClaudeEffort(effort);
  const isComplete = model !== undefined && permissionMode !== undefined && effort !== undefined;
  assert(action !== "settings" || isComplete, "Select model, permissions and effort");
  return settings === undefined ? undefined : { model, effort, permissionMode, collaborationMode };
};

const checkGoal = (command: PlainObject): CodexGoal | null | undefined => {
  const { goal } = command;
  if (goal === undefined || goal === null) return goal;
  const checked = validateGoal(goal);
  assert(isAction(command, turnActions), "Invalid goal action");
  return checked;
};

const checkTurnCommand = (
  command: PlainObject,
  attachments: readonly RemoteAttachment[] = [],
  goal: CodexGoal | null | undefined,
): TurnCommand | undefined => {
  const { engine, nodeId } = command;
  if (command.turnCommand === undefined) return undefined;
  const turnCommand = validateTurnCommand(command.turnCommand);
  const isPlainTurn = engine !== "claude-code" && isAction(command, turnActions) && attachments.length === 0 && !goal;
  assert(isPlainTurn, "Invalid turn command action");
  assert(turnCommand.type !== "compact" || nodeId, "Select a conversation card to compact");
  return turnCommand;
};

const checkCommandPanel = ({ action, nodeId, commandPanel }: PlainObject): CommandPanelRequest | undefined => {
  if (action !== "command") {
    assert(commandPanel === undefined, "Unexpected command panel");
    return undefined;
  }
  const panel = validateCommandPanelRequest(commandPanel);
  const namesPlace = panel.canvasId ?? panel.nodeId ?? panel.workingDirectoryId;
  assert(namesPlace === undefined, "Command context must come from the authorized envelope");
  assert(nodeId || !isOneOf(["ps", "stop"], panel.command), "Select a remote turn");
  return panel;
};
