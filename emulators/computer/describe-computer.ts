/*
 * Builds the fixed part of the device's snapshot: abilities, models for both engines, and the
 * defaults for a new start. Its one input, isConnected, sets both ready and claudeCode.available,
 * so the two agree in each report. The caller lays the canvases, questions and machine ID over the
 * result. The model in start.settings has to be one of the listed model IDs, and its effort one
 * that this model supports.
 */
import { claudeEffortLevels, claudeModels } from "#engine/remote/commands/agent-models.ts";
import type { DeviceAbilities, DeviceSnapshot } from "#engine/remote/devices/device-records.ts";
import { homePath, projectPath } from "./home/home-folder.ts";

/** What the computer tells of itself beside its work. */
export const describeComputer = (isConnected: boolean): Omit<DeviceSnapshot, "canvases"> => ({
  ...abilities,
  ready: isConnected,
  canStart: true,
  models: [
    {
      id: "gpt-5.5-codex",
      displayName: "GPT-5.5 Codex",
      isDefault: true,
      defaultReasoningEffort: "medium",
      supportedReasoningEfforts: ["low", "medium", "high", "xhigh"],
      inputModalities: ["text", "image"],
      serviceTiers: [{ id: "priority", name: "Fast" }],
    },
    {
      id: "gpt-5.5-codex-mini",
      displayName: "GPT-5.5 Codex Mini",
      defaultReasoningEffort: "low",
      supportedReasoningEfforts: ["low", "medium"],
      inputModalities: ["text"],
    },
  ],
  start: {
    directory: projectPath,
    settings: {
      model: "gpt-5.5-codex",
      effort: "medium",
      permissionMode: "workspace-write",
      collaborationMode: "default",
    },
  },
  recentDirectories: { codex: [projectPath, homePath], "claude-code": [projectPath] },
  sessionHistorySource: "cli",
  claudeCode: {
    available: isConnected,
    tools: true,
    resumeQueue: true,
    liveInput: true,
    effort: true,
    inspection: true,
    models: [
      { id: "opus", name: "Opus", supportsEffort: true, supportsFastMode: true },
      ...claudeModels.map((model) => ({
        ...model,
        supportsEffort: true,
        supportedEffortLevels: claudeEffortLevels,
        supportsFastMode: model.id.includes("opus"),
      })),
    ],
  },
});

/**
 * Required makes the compiler ask for each ability, even those that are optional in
 * DeviceAbilities, so a newly added one can't be forgotten here. It may stand below
 * describeComputer because it is read only when that is called.
 */
const abilities: Required<DeviceAbilities> = {
  directoryBrowse: true,
  sessionHistory: true,
  commandPanels: true,
  voice: true,
  voiceStart: true,
  turnCommands: true,
  codexMentions: true,
  sideChat: true,
  questionAttachments: true,
  liveInputImages: true,
  fileUpload: true,
  imageUpload: true,
  appendQueuedInput: true,
  removeQueuedInput: true,
  fileTransfer: true,
};
