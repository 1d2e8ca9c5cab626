import { expect, test } from "vitest";
import { mebibyte } from "#engine/shared/bytes.ts";
import type { RemoteCommand } from "./envelope.ts";
import { validateRemoteCommand } from "./validate-command.ts";

const uuid = (digit: number): string => `${String(digit).repeat(8)}-0000-4000-8000-000000000000`;
const card = uuid(5);
const ids = { id: uuid(1), deviceId: uuid(2), epoch: uuid(3), canvasId: uuid(4) };

const send = { ...ids, nodeId: card, action: "send", text: "Go on" };
const start = { ...send, nodeId: null, action: "start" };
const browse = { ...ids, nodeId: null, action: "browse" };
const claude = { ...send, engine: "claude-code" };
const sideChat = (operation: string, text?: string) => ({
  ...ids,
  nodeId: card,
  action: "side-chat",
  sideChat: { id: uuid(6), operation },
  text,
});
const panel = (commandPanel: object, more: object = {}) => ({
  ...ids,
  nodeId: null,
  action: "command",
  commandPanel,
  ...more,
});

const file = (size: number, more: object = {}) => ({
  id: crypto.randomUUID(),
  kind: "file",
  name: "notes.txt",
  mediaType: "application/octet-stream",
  size,
  sha256: "0".repeat(64),
  ...more,
});
const image = (size: number) => file(size, { kind: "image", mediaType: "image/png" });

const codexSettings = { model: "m", effort: "", permissionMode: "read-only" };
const review = { type: "review", target: { type: "uncommittedChanges" } };

test.each<[string, object]>([
  ["a message", send],
  ["a message of the greatest length", { ...send, text: "x".repeat(16_000) }],
  ["a file without a word", { ...send, text: "   ", attachments: [file(1)] }],
  ["files of 50 MiB in all", { ...send, attachments: Array.from({ length: 10 }, () => file(5 * mebibyte)) }],
  ["an image of 8 MiB", { ...send, attachments: [image(8 * mebibyte)] }],
  [
    "a message with all that Codex takes",
    {
      ...start,
      codexMentions: [{ kind: "app", name: "", path: "" }],
      settings: { ...codexSettings, collaborationMode: "plan" },
      directory: "",
      fast: true,
      goal: { objective: "Ship it", tokenBudget: 1 },
    },
  ],
  [
    "a message with all that Claude Code takes",
    {
      ...start,
      engine: "claude-code",
      claudePermissionMode: "default",
      claudeMentions: [{ kind: "skill", name: "tidy", path: "/skills/tidy" }],
      claudeResumeSessionId: uuid(7),
      settings: { model: "opus", effort: "max" },
    },
  ],
  ["a review", { ...send, turnCommand: review }],
  ["a long word in a side chat", sideChat("send", "x".repeat(32_000))],
  ["no goal, said aloud", { ...browse, goal: null }],
  ["questions skipped", { ...ids, nodeId: card, action: "answer", questionId: uuid(8), answers: null }],
  ["an older command to stop", { ...ids, nodeId: null, action: "cancel", deliveryCommandId: uuid(9) }],
  ["a voice that begins a session", panel({ command: "voice", action: "enable" }, { settings: codexSettings })],
  ["further fields of a session request", { ...browse, sessionHistory: { kind: "list", source: "cli", newer: 1 } }],
])("%s passes unchanged", (_, command) => expect(validateRemoteCommand(command)).toEqual(command));

test("the copy has its fields in their order, and no other", () => {
  const { action, canvasId, ...rest } = {
    ...start,
    goal: null,
    fast: false,
    attachments: [],
    engine: "codex",
    extra: 1,
  };
  expect(JSON.stringify(validateRemoteCommand({ ...rest, canvasId, action }))).toBe(
    JSON.stringify({
      engine: "codex",
      ...ids,
      nodeId: null,
      action,
      text: "Go on",
      attachments: [],
      fast: false,
      goal: null,
    }),
  );
});

/** In the order of the rules. Each also breaks a later rule where that tells the order. */
test.each<[string, unknown]>([
  ["Invalid remote command", [send]],
  ["Unsupported agent engine", { ...send, engine: "other", claudePermissionMode: "?" }],
  ["Unexpected Claude Code permissions", { ...send, claudePermissionMode: "plan" }],
  ["Select a Claude Code model", { ...claude, claudePermissionMode: "?", settings: { model: "gpt-5" } }],
  ["Invalid Claude Code permissions", { ...claude, claudePermissionMode: "?" }],
  ["Unsupported Claude Code command", { ...claude, action: "settings", id: "?" }],
  ["Invalid mention search", { ...browse, mentionQuery: { query: "x" } }],
  ["Invalid mention search", { ...send, mentionQuery: { query: "x", existingSession: true } }],
  ["Invalid Codex references", { ...claude, codexMentions: [] }],
  ["Invalid Codex references", { ...send, codexMentions: Array(33).fill({ kind: "file", name: "", path: "" }) }],
  ["Invalid Codex reference", { ...send, codexMentions: [{ kind: "file", name: "a", path: "\0" }] }],
  ["Invalid Claude references action", { ...send, claudeMentions: [] }],
  ["Invalid Claude references", { ...claude, claudeMentions: [{ kind: "file", name: "", path: "a" }] }],
  ["Invalid session history action", { ...browse, sessionHistory: {}, claudeBrowse: {} }],
  ["Invalid session history request", { ...browse, sessionHistory: { kind: "list" } }],
  ["Invalid Claude browser action", { ...browse, claudeBrowse: {} }],
  ["Invalid Claude browser request", { ...browse, engine: "claude-code", claudeBrowse: {} }],
  ["Invalid Claude session", { ...claude, claudeResumeSessionId: uuid(7) }],
  ["Invalid remote identifier", { ...send, id: "?", action: "?" }],
  ["Invalid delivery cancellation", { ...send, deliveryCommandId: uuid(9) }],
  ["Invalid remote node", { ...send, nodeId: undefined }],
  ["Unsupported remote action", { ...send, action: "?" }],
  ["Invalid side chat request", sideChat("rewind")],
  ["Enter 1–32000 characters", sideChat("send", "x".repeat(32_001))],
  ["Unexpected side chat text", sideChat("get", "Hello")],
  ["Unexpected side chat request", { ...send, sideChat: {} }],
  ["Only Claude Code resumes paused queues", { ...send, action: "resume-queue" }],
  ["Remote command is too large", { ...send, extra: "x".repeat(60_000), attachments: 1 }],
  ["最多添加 10 个附件 / Attach up to 10 attachments", { ...send, attachments: Array(11).fill(null) }],
  [
    "附件信息无效或过大 / Invalid attachment or size limit exceeded",
    { ...send, attachments: [image(8 * mebibyte + 1)] },
  ],
  [
    "附件合计不能超过 50MB / Attachments cannot exceed 50 MB in total",
    { ...send, attachments: [file(30 * mebibyte), file(30 * mebibyte)] },
  ],
  ["Attachments require a message action", { ...browse, action: "prepare", attachments: [] }],
  ["Live input only supports images", { ...send, action: "steer", attachments: [file(1)] }],
  ["Enter 1–16000 characters", { ...send, text: "   " }],
  ["Enter 1–16000 characters", { ...send, text: "x".repeat(16_001) }],
  ["Select a remote turn", { ...ids, nodeId: null, action: "cancel" }],
  ["Invalid queued input", { ...ids, nodeId: card, action: "append-input" }],
  ["Invalid live input ID", { ...send, clientInputId: uuid(7) }],
  ["Unexpected queued input", { ...send, inputId: uuid(7) }],
  ["Invalid question", { ...ids, nodeId: card, action: "answer" }],
  ["Invalid file path", { ...ids, nodeId: card, action: "transfer", source: "https://example.com/a" }],
  ["Unexpected file path", { ...send, source: "/a" }],
  ["Invalid remote settings", panel({ command: "voice", action: "enable" }, { nodeId: card, settings: codexSettings })],
  ["Invalid collaboration mode", { ...send, settings: { collaborationMode: "?", model: "" } }],
  ["Invalid model", { ...send, settings: { model: "" } }],
  ["Invalid effort", { ...send, settings: { effort: "x".repeat(41) } }],
  ["Invalid permissions", { ...send, settings: { permissionMode: "all" } }],
  ["Invalid Claude Code effort", { ...claude, settings: { model: "opus", effort: "minimal" } }],
  ["Select model, permissions and effort", { ...ids, nodeId: card, action: "settings", settings: { model: "m" } }],
  ["New sessions must not have a parent", { ...start, nodeId: card }],
  ["Invalid working directory", { ...send, directory: "/home" }],
  ["Invalid directory offset", { ...browse, offset: 0.5 }],
  ["Invalid Fast option", { ...browse, fast: true }],
  ["Goal must contain 1–4000 characters.", { ...browse, goal: { objective: " " } }],
  ["Invalid goal action", { ...browse, goal: { objective: "Ship it" } }],
  ["Invalid review target", { ...send, turnCommand: { type: "review" } }],
  ["Invalid turn command action", { ...send, turnCommand: review, goal: { objective: "Ship it" } }],
  ["Select a conversation card to compact", { ...start, turnCommand: { type: "compact" } }],
  ["Unsupported command panel", panel({ command: "status" })],
  ["Command context must come from the authorized envelope", panel({ command: "stop", nodeId: card })],
  ["Select a remote turn", panel({ command: "stop" })],
  ["Unexpected command panel", { ...send, commandPanel: {} }],
])("%s", (message, command) => {
  expect(() => validateRemoteCommand(command)).toThrow(new Error(message));
});

test("a command passes again as its own copy", () => {
  const copy: RemoteCommand = validateRemoteCommand({ ...start, codexMentions: [], turnCommand: review });
  expect(validateRemoteCommand(copy)).toEqual(copy);
});
