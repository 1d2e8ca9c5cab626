import type { CloudSnapshot } from "../cloud/merge-state.ts";
import { defaultSettings } from "../records/settings.ts";
import type { Canvas, Node, Provider } from "../records/workspace-state.ts";

/** Records with plain values, for tests that care about a few fields. */
export const sampleCanvas = (fields: Partial<Canvas> = {}): Canvas => ({
  id: "canvas",
  title: "Canvas",
  autoNamePending: false,
  webSearch: defaultSettings.webSearchDefault,
  responseMediaEnabled: false,
  thinkingEnabled: false,
  createdAt: 1,
  updatedAt: 1,
  ...fields,
});

export const sampleNode = (fields: Partial<Node> = {}): Node => ({
  id: "card",
  canvasId: "canvas",
  parentId: null,
  userMessage: "Question",
  assistantMessage: "Answer",
  model: "model",
  providerId: "provider",
  status: "done",
  error: null,
  usage: null,
  position: null,
  size: null,
  attachments: [],
  sources: [],
  createdAt: 1,
  updatedAt: 1,
  ...fields,
});

export const sampleProvider = (fields: Partial<Provider> = {}): Provider => ({
  id: "own",
  type: "openai",
  name: "Own",
  baseUrl: "https://models.example/v1",
  hasKey: false,
  models: ["model"],
  enabled: true,
  createdAt: 1,
  updatedAt: 1,
  ...fields,
});

/** A pull that brought nothing but the given rows. */
export const pulled = (rows: Partial<CloudSnapshot> = {}): CloudSnapshot => ({
  canvases: [],
  nodes: [],
  providers: [],
  provider_secrets: [],
  memories: [],
  settings: [],
  tombstones: [],
  ...rows,
});
