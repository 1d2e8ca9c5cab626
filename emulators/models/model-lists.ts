/** Lists of models, as each vendor writes them. */
export type ModelList = (ids: readonly string[]) => unknown;

const releasedAt = Date.UTC(2026, 5, 1);

export const openAiModelList: ModelList = (ids) => ({
  object: "list",
  data: ids.map((id) => ({ id, object: "model", created: releasedAt / 1000, owned_by: "system" })),
});

export const arkModelList: ModelList = (ids) => ({
  object: "list",
  data: ids.map((id) => ({
    id,
    object: "model",
    created: releasedAt / 1000,
    name: id.replace(/-\d{6}$/, ""),
    domain: "LLM",
    status: "Active",
    task_type: ["TextGeneration"],
    modalities: { input_modalities: ["text", "image"], output_modalities: ["text"] },
  })),
});

export const anthropicModelList: ModelList = (ids) => ({
  data: ids.map((id) => ({
    type: "model",
    id,
    display_name: id.replace(/^claude-(\w+)-(\d+)-(\d+).*$/, "Claude $1 $2.$3"),
    created_at: new Date(releasedAt).toISOString(),
  })),
  has_more: false,
  first_id: ids[0] ?? null,
  last_id: ids.at(-1) ?? null,
});

export const geminiModelEntries = (ids: readonly string[]) =>
  ids.map((id) => ({
    name: `models/${id}`,
    baseModelId: id,
    version: "001",
    displayName: id,
    inputTokenLimit: 1_048_576,
    outputTokenLimit: 65_536,
    supportedGenerationMethods: ["generateContent", "countTokens"],
  }));

export const geminiModelList: ModelList = (ids) => ({ models: geminiModelEntries(ids) });
