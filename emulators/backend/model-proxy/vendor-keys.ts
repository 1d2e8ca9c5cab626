import { type VendorSlug, vendorSlugs } from "#emulators/models/known-models.ts";
import { vendorAddresses } from "#emulators/models/vendors.ts";

/** A vendor that really answers, because this machine has a key for it. */
export interface RealVendor {
  readonly url: string;
  readonly key: string;
}

export type RealVendors = Partial<Readonly<Record<VendorSlug | "mistral", RealVendor>>>;

/** The names as the vendors' own tools use them: OPENAI_API_KEY, and OPENAI_BASE_URL for another address. */
const prefixes: Readonly<Record<VendorSlug | "mistral", string>> = {
  deepseek: "DEEPSEEK",
  zhipu: "ZHIPU",
  kimi: "MOONSHOT",
  qwen: "DASHSCOPE",
  minimax: "MINIMAX",
  xai: "XAI",
  ark: "ARK",
  openai: "OPENAI",
  anthropic: "ANTHROPIC",
  gemini: "GEMINI",
  mistral: "MISTRAL",
};

export const vendorsWithKeys = (environment: Readonly<Record<string, string | undefined>>): RealVendors =>
  Object.fromEntries(
    [...vendorSlugs, "mistral" as const].flatMap((name) => {
      const key = environment[`${prefixes[name]}_API_KEY`]?.trim();
      const url = environment[`${prefixes[name]}_BASE_URL`]?.trim() || vendorAddresses[name];
      return key ? [[name, { key, url: url.replace(/\/+$/, "") }]] : [];
    }),
  );

/**
 * Passes a call on to the vendor. Only what the vendor needs goes along: never the account's token, its cookies or the
 * app's own headers.
 */
export const askVendor = async (
  name: VendorSlug | "mistral",
  { url, key }: RealVendor,
  path: string,
  request: Request,
  body: BodyInit | null,
): Promise<Response> => {
  const headers = new Headers(credentials[name]?.(key) ?? { authorization: `Bearer ${key}` });
  for (const header of ["content-type", "accept", "anthropic-version", "anthropic-beta"]) {
    const value = request.headers.get(header);
    if (value) headers.set(header, value);
  }
  try {
    // A redirect could carry the key to another host.
    return await fetch(url + path, {
      method: request.method,
      headers,
      body,
      signal: request.signal,
      redirect: "error",
    });
  } catch (error) {
    if (request.signal.aborted) throw error;
    return new Response(null, { status: 502 });
  }
};

const credentials: Partial<Record<VendorSlug | "mistral", (key: string) => Record<string, string>>> = {
  anthropic: (key) => ({ "x-api-key": key }),
  gemini: (key) => ({ "x-goog-api-key": key }),
};
