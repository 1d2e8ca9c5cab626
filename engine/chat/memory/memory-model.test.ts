import { expect, test } from "vitest";
import { currentConversationScope } from "#engine/models/provider-config.ts";
import { defaultSettings, type Settings } from "#engine/store/records/settings.ts";
import { chooseMemoryModel, type MemoryProvider } from "./memory-model.ts";

const provider = (id: string, models: readonly string[], more: Partial<MemoryProvider> = {}): MemoryProvider => ({
  id,
  type: "openai",
  models,
  enabled: true,
  ...more,
});

const providers = [
  provider("own", ["gpt-5", "gpt-6-luna"]),
  provider("off", ["gpt-5"], { enabled: false }),
  provider("built-in 2", ["gpt-6-luna"], { managed: true }),
  provider("built-in 1", ["gpt-6-luna"], { managed: true }),
  provider("built-in 0", ["other"], { managed: true }),
];

const conversation = currentConversationScope;

test.each<readonly [Partial<Settings>, current: string | null, expected: string | null]>([
  [{}, "own gpt-5", "built-in 1 gpt-6-luna"],
  [{ memoryProviderId: "own" }, null, "own gpt-5"],
  [{ memoryProviderId: "own", memoryModel: "gpt-6-luna" }, null, "own gpt-6-luna"],
  [{ memoryProviderId: "own", memoryModel: "gone" }, null, null],
  [{ memoryProviderId: "off" }, null, null],
  [{ memoryProviderId: conversation }, "own gpt-5", "own gpt-5"],
  [{ memoryProviderId: conversation }, "off gpt-5", null],
  [{ memoryProviderId: conversation }, "own ", null],
  [{ memoryProviderId: conversation }, null, null],
])("with %j in a conversation with %s, memory runs on %s", (settings, current, expected) => {
  const [providerId = "", modelId = ""] = current?.split(" ") ?? [];
  const choice = chooseMemoryModel(
    providers,
    { ...defaultSettings, ...settings },
    current === null ? null : { providerId, modelId },
  );
  expect(choice && `${choice.providerId} ${choice.modelId}`).toBe(expected);
  if (choice?.modelId === "gpt-5") expect(choice.reasoningEffort).toBe("minimal");
});
