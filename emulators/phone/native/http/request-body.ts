import { randomUUID } from "node:crypto";
import { type PhonePlatform, PluginFailure } from "../../bridge/plugin-calls.ts";

export interface NativeBody {
  readonly bytes: Uint8Array;
  /** Set when the content type had to be completed. */
  readonly contentType?: string;
}

/**
 * The bytes that a phone sends for what the bridge script hands over. Without a content type it sends none at all.
 * Text that was bytes before is ruined by then; only files travel whole.
 */
export const requestBody = (
  data: unknown,
  dataType: unknown,
  contentType: string | undefined,
  platform: PhonePlatform,
): NativeBody | null => {
  if (data === undefined || data === null || !contentType) return null;
  // Android looks at the content type first: a file of JSON leaves as Base64 text.
  const isAndroidJson = platform === "android" && contentType.includes("application/json");
  if (dataType === "file" && !isAndroidJson) return { bytes: Buffer.from(String(data), "base64") };
  if (dataType === "formData" && !isAndroidJson) return multipartBody(data, contentType, platform);
  if (typeof data === "string") return { bytes: Buffer.from(data) };
  if (contentType.includes("application/x-www-form-urlencoded") && typeof data === "object") {
    return {
      bytes: Buffer.from(
        new URLSearchParams(Object.entries(data).map(([name, value]) => [name, String(value)])).toString(),
      ),
    };
  }
  return { bytes: Buffer.from(JSON.stringify(data)) };
};

interface FormEntry {
  readonly type: "string" | "base64File";
  readonly key: string;
  readonly value: string;
  readonly fileName?: string;
  readonly contentType?: string;
}

const multipartBody = (entries: unknown, contentType: string, platform: PhonePlatform): NativeBody => {
  if (!Array.isArray(entries)) throw new PluginFailure("Data must be an array for FormData");
  const given = /boundary="?([^";]+)"?/.exec(contentType)?.[1];
  const boundary = given ?? randomUUID();
  // Android writes one byte for each character of these lines: names outside Latin arrive garbled.
  const lines = (...texts: string[]): Buffer =>
    Buffer.from(texts.map((text) => `${text}\r\n`).join(""), platform === "android" ? "latin1" : "utf8");
  const parts = (entries as readonly FormEntry[]).flatMap((entry) =>
    entry.type === "base64File"
      ? [
          lines(
            `--${boundary}`,
            `Content-Disposition: form-data; name="${entry.key}"; filename="${entry.fileName}"`,
            `Content-Type: ${entry.contentType}`,
            "Content-Transfer-Encoding: binary",
            "",
          ),
          Buffer.from(entry.value, "base64"),
          lines(""),
        ]
      : [
          lines(`--${boundary}`, `Content-Disposition: form-data; name="${entry.key}"`, ""),
          Buffer.from(entry.value),
          lines(""),
        ],
  );
  return {
    bytes: Buffer.concat([...parts, lines(`--${boundary}--`)]),
    ...(given === undefined && { contentType: `multipart/form-data; boundary=${boundary}` }),
  };
};
