// @vitest-environment happy-dom
import { act, cleanup, render } from "@testing-library/react";
import { afterEach, beforeEach, expect, test } from "vitest";
import { setLanguage } from "#engine/language/language-store.ts";
import { defaultSettings, type ModelRef } from "#engine/store/records/settings.ts";
import { type GuidePrefill, sendInterfaceEvent } from "#ui/shared/interface-events.ts";
import { draftKey } from "#ui/store/account/attachment-drafts.ts";
import type { Provider } from "#ui/store/app-state.ts";
import { appStore } from "#ui/store/app-store.ts";
import { createCanvas } from "#ui/store/canvases/canvas-list.ts";
import { resetAppStore } from "#ui/store/reset-app-store.ts";
import { followModelSettings } from "../chat/chat-settings.ts";
import { chatStore } from "../chat/chat-store.ts";
import { draftText, setDraftText } from "../draft/drafts.ts";
import { resetComposer } from "../reset-composer.ts";
import { GuidedChat } from "./guided-chat.ts";

const builtIn = (type: "openai" | "anthropic", ...models: string[]): Provider => ({
  id: type,
  name: type,
  type,
  models,
  modelAliases: new Map(),
  ...({ baseUrl: "https://models.test", hasKey: true, enabled: true, managed: true } as const),
});
const favourite: ModelRef = { providerId: "anthropic", model: "claude-opus-5" };
const [newCanvas, first] = [draftKey(null, null), draftKey("tour", "first")];

let stopFollowing: () => void;
beforeEach(() => {
  setLanguage("en");
  appStore.setState({
    providers: [builtIn("anthropic", "claude-opus-5"), builtIn("openai", "gpt-6.1-sol", "gpt-6-luna")],
    settings: { ...defaultSettings, lastModelSelection: favourite },
  });
  stopFollowing = followModelSettings();
});
afterEach(() => {
  cleanup();
  stopFollowing();
  resetComposer();
  resetAppStore();
});

const offer = (step: GuidePrefill["step"], nodeId = "first"): void => {
  sendInterfaceEvent("mossferry:guide-prefill", { canvasId: "tour", nodeId, step });
};

test("the user's drafts and model step aside for the guide's, and are back at its end", async () => {
  setDraftText(newCanvas, "My own question");
  const { unmount } = render(<GuidedChat />);
  expect(draftText(newCanvas)).toMatch(/^Explain what an AI agent is/);
  expect(chatStore.getState().model).toEqual({ providerId: "openai", model: "gpt-6-luna" });

  // The settings come anew with every sync.
  act(() => appStore.setState(({ providers }) => ({ providers: [...providers] })));
  expect(chatStore.getState().model?.model).toBe("gpt-6-luna");
  setDraftText(newCanvas, "Why do tides rise?");
  await act(createCanvas);
  expect(draftText(newCanvas)).toBe("Why do tides rise?");

  unmount();
  expect([draftText(newCanvas), chatStore.getState().model]).toEqual(["My own question", favourite]);
});

test("a sample question comes once, to its card alone, and never over a text", () => {
  render(<GuidedChat />);
  appStore.setState({ currentCanvasId: "tour", selectedNodeId: "first" });
  offer("followup", "other");
  expect(draftText(first)).toBe("");
  offer("followup");
  expect(draftText(first)).toMatch(/^How does an AI agent/);
  setDraftText(first, "");
  offer("followup");
  expect(draftText(first)).toBe("");
  setDraftText(first, "And mine?");
  offer("branch");
  expect(draftText(first)).toBe("And mine?");
});

test("an account that is left in the middle of it leaves no draft to the next", () => {
  setDraftText(newCanvas, "Private");
  const { unmount } = render(<GuidedChat />);
  resetAppStore();
  resetComposer();
  unmount();
  expect(draftText(newCanvas)).toBe("");
});
