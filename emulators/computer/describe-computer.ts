import { claudeEffortLevels, claudeModels } from "#engine/remote/commands/agent-models.ts";
import type { DeviceAbilities, DeviceSnapshot } from "#engine/remote/devices/device-records.ts";
import { homePath } from "./home/home-folder.ts";

/** What the computer tells of itself with each heartbeat. */
export const describeComputer = (
  state: Pick<DeviceSnapshot, "machineId" | "canvases" | "deliveries">,
): DeviceSnapshot => ({
  ...abilities,
  instance: { profile: "release" },
  ready: true,
  canStart: true,
  models: [
    {
      ...{ id: "gpt-5.5-codex", displayName: "GPT-5.5 Codex", isDefault: true, defaultReasoningEffort: "medium" },
      supportedReasoningEfforts: ["low", "medium", "high", "xhigh"],
      inputModalities: ["text", "image"],
      serviceTiers: [{ id: "priority", name: "Fast" }],
    },
    {
      ...{ id: "gpt-5.5-codex-mini", displayName: "GPT-5.5 Codex Mini", defaultReasoningEffort: "low" },
      supportedReasoningEfforts: ["low", "medium"],
      inputModalities: ["text"],
    },
  ],
  start: {
    directory: homePath,
    settings: {
      ...{ model: "gpt-5.5-codex", effort: "medium" },
      ...{ permissionMode: "workspace-write", collaborationMode: "default" },
    },
  },
  recentDirectories: { codex: [homePath], "claude-code": [homePath] },
  claudeCode: {
    ...{ available: true, tools: true, resumeQueue: true, liveInput: true, effort: true, inspection: true },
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
  ...state,
});

const abilities: Required<DeviceAbilities> = {
  directoryBrowse: true,
  sessionHistory: true,
  commandPanels: true,
  voice: false,
  voiceStart: false,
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
