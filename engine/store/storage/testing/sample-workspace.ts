/*
 * Builds workspace data for the storage tests, with new objects on each call so that no test sees
 * another's changes. The nodes stand in the order of their createdAt, 10 and then 11, because
 * SqliteStateStorage sorts them so on load and the tests compare whole states.
 */
import { defaultSettings } from "../../records/settings.ts";
import { emptyWorkspaceState, type Node, type WorkspaceState } from "../../records/workspace-state.ts";
import { sampleNode } from "../../testing/sample-records.ts";

/**
 * Shared by boundUserId and the owner of the provider secret, so both name the same account.
 */
export const accountId = "8d7c1e0e-5d0c-4a38-9b5f-0b5f6f1f0a11";

/**
 * The given fields come last and win over the defaults, which is how a test sets its own times or
 * texts. An id in them would also replace the first argument, while the question would still name
 * that argument.
 */
export const sampleCard = (id: string, fields: Partial<Node> = {}): Node =>
  sampleNode({ id, userMessage: `What is ${id}?`, assistantMessage: "", createdAt: 10, updatedAt: 20, ...fields });

/** A workspace with something in every field. */
export const sampleWorkspace = (): WorkspaceState => ({
  ...emptyWorkspaceState(),
  canvases: [
    {
      id: "canvas",
      title: "Tides 潮汐",
      autoNamePending: true,
      webSearch: false,
      responseMediaEnabled: true,
      thinkingEnabled: false,
      createdAt: 1,
      updatedAt: 2,
    },
  ],
  nodes: [
    sampleCard("first", {
      usage: { inputTokens: 3, _mos: { reasoningMessage: "hm" }, other: "kept" },
      position: { x: -1.5, y: 0 },
      size: { width: 300, height: 200 },
      attachments: [{ id: "a", name: "a.png", mediaType: "image/png", kind: "image", size: 1 }],
      sources: [{ url: "https://example.org", title: "Example" }],
    }),
    sampleCard("second", { parentId: "first", status: "error", error: "it's “broken”", createdAt: 11 }),
  ],
  providers: [
    {
      id: "provider",
      type: "openai",
      name: "Mine",
      baseUrl: null,
      hasKey: true,
      models: ["model"],
      enabled: false,
      createdAt: 3,
      updatedAt: 4,
    },
  ],
  providerSecrets: [
    {
      providerId: "provider",
      scope: "scope",
      hasKey: true,
      secretRef: "ref",
      updatedAt: 4,
      seedOnly: false,
      ownerUserId: accountId,
    },
  ],
  settings: { ...defaultSettings, theme: "dark", desktopChatNotificationsEnabled: false },
  settingsUpdatedAt: { theme: 5 },
  memories: [
    {
      id: "memory",
      content: "Likes tides",
      canvasId: "canvas",
      sourceNodeId: "first",
      branchJson: '{"format":2}',
      createdAt: 6,
      updatedAt: 6,
    },
  ],
  outbox: [{ entity: "nodes", id: "second", queuedAt: 20 }],
  tombstones: [{ entity: "nodes", id: "gone", deletedAt: 7, queued: true }],
  lastMutationAt: 20,
  boundUserId: accountId,
  syncInitialized: true,
});
