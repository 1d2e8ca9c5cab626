import { groupBy } from "#engine/shared/group-by.ts";

export interface ModelVendor {
  readonly id: string;
  readonly label: string;
}

/** Tells the vendor by how a model id begins. The first rule that fits decides. */
const modelVendors: readonly (ModelVendor & { readonly pattern: RegExp })[] = [
  { id: "openai", label: "OpenAI", pattern: /^(?:gpt|o\d|chatgpt)[-_/]/i },
  { id: "anthropic", label: "Claude", pattern: /^claude[-_/]/i },
  { id: "google", label: "Gemini", pattern: /^gemini[-_/]/i },
  { id: "doubao", label: "豆包", pattern: /^(?:doubao|skylark|seed[-_])/i },
  { id: "deepseek", label: "DeepSeek", pattern: /^deepseek[-_/]/i },
  { id: "kimi", label: "Kimi", pattern: /^(?:kimi|moonshot)[-_/]/i },
  { id: "glm", label: "智谱 GLM", pattern: /^(?:chat)?glm[\d\-_/]/i },
  { id: "qwen", label: "通义千问", pattern: /^(?:qwen|qwq)[\d\-_/]/i },
  { id: "minimax", label: "MiniMax", pattern: /^minimax[-_/]/i },
  { id: "baichuan", label: "百川", pattern: /^baichuan[\d\-_/]/i },
  { id: "yi", label: "零一万物", pattern: /^yi[-_/]/i },
];

const otherVendor: ModelVendor = { id: "other", label: "其他" };

/** Of vendors whose own name is Chinese. */
export const englishVendorNames: ReadonlyMap<string, string> = new Map([
  ["豆包", "Doubao"],
  ["通义千问", "Qwen"],
  ["百川", "Baichuan"],
  ["零一万物", "Yi"],
]);

export const modelVendorOf = (id: string): ModelVendor =>
  modelVendors.find(({ pattern }) => pattern.test(id)) ?? otherVendor;

export interface VendorModels extends ModelVendor {
  readonly models: readonly string[];
}

/** The models of each vendor, vendors in the order of the table and unknown ones last. */
export const groupModelsByVendor = (ids: readonly string[]): readonly VendorModels[] => {
  const groups = groupBy(ids, modelVendorOf);
  return [...modelVendors, otherVendor].flatMap((vendor) => {
    const models = groups.get(vendor);
    return models ? [{ id: vendor.id, label: vendor.label, models }] : [];
  });
};

const arkVendors = [
  ["doubao", /^(?:doubao|skylark|seed)[-_]/i],
  ["deepseek", /^deepseek[-_]/i],
  ["kimi", /^(?:kimi|moonshot)[-_]/i],
  ["glm", /^(?:chat)?glm[\d\-_]/i],
  ["qwen", /^(?:qwen|qwq)[\d\-_]/i],
  ["minimax", /^minimax[-_]/i],
  ["baichuan", /^baichuan[\d\-_]/i],
  ["yi", /^yi[-_]/i],
] as const;

/** The vendor of a model on a route that serves several. Unlike the table above it passes over a path before the name. */
export const arkModelVendor = (id: string): (typeof arkVendors)[number][0] | "other" => {
  const name = id.slice(id.lastIndexOf("/") + 1);
  return arkVendors.find(([, pattern]) => pattern.test(name))?.[0] ?? "other";
};
