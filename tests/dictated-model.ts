import { event } from "#emulators/models/protocols/vendor-protocol.ts";
import type { Phone, World } from "./whole-app.ts";

export interface DictatedAnswer {
  readonly text: string;
  readonly reasoning?: string;
}

/** A provider of the user's own whose model says what it is told to. The app shows it at its own pace. */
export interface DictatedModel {
  readonly choice: { readonly providerId: string; readonly model: string };
  /** What it answers to the next message. */
  dictate(answer: DictatedAnswer): void;
}

const path = "/zhipu/api/paas/v4";
const model = "glm-5.3";

/** Adds the provider and makes its model the one that the composer offers after the next start. */
export const addDictatedModel = async ({ network }: World, { page }: Phone): Promise<DictatedModel> => {
  const providerId = await page.evaluate(
    async ([baseUrl, model]) => {
      const own = { type: "openai-compatible", name: "Own", baseUrl, apiKey: "sk", models: [model] } as const;
      const { id } = await api.provider.save(own);
      await api.settings.set({ defaultProviderId: id, defaultModel: model });
      return id;
    },
    [`https://models.mossferry.test${path}`, model] as const,
  );
  return {
    choice: { providerId, model },
    dictate: (answer) => {
      const headers = { "content-type": "text/event-stream", "access-control-allow-origin": "*" };
      const match = { host: "models", method: "POST", path };
      network.faults.add({ match, times: 1, response: { status: 200, headers, body: streamOf(answer) } });
    },
  };
};

const streamOf = ({ text, reasoning = "" }: DictatedAnswer): string => {
  const piecesOf = (whole: string): readonly string[] => whole.match(/.{1,200}/gsu) ?? [];
  const choices = [
    ...piecesOf(reasoning).map((piece) => ({ delta: { reasoning_content: piece } })),
    ...piecesOf(text).map((piece) => ({ delta: { content: piece } })),
    { delta: {}, finish_reason: "stop" },
  ];
  return choices.map((choice) => event({ id: "1", model, choices: [{ index: 0, ...choice }] })).join("");
};
