import { randomUUID } from "node:crypto";
import type { PhonePlatform } from "../../bridge/plugin-calls.ts";

/** What the bridge script hands over for a request of the page. */
export interface BridgeRequest {
  readonly url: string;
  readonly method: string;
  readonly headers?: Readonly<Record<string, string>>;
  readonly data?: unknown;
  readonly dataType?: string;
}

interface NativeBody {
  readonly bytes: Uint8Array;
  /** Set when the content type had to be completed. */
  readonly contentType?: string;
}

/**
 * The bytes that a phone sends. Without a content type it sends none at all. Text that was bytes before is ruined by now;
 * only files travel whole.
 */
export const requestBody = (
  { data, dataType }: BridgeRequest,
  contentType: string | undefined,
  platform: PhonePlatform,
): NativeBody | null => {
  if (data === undefined || data === null || !contentType) return null;
  // Android looks at the content type first: a file of JSON leaves as Base64 text.
  const isAndroidJson = platform === "android" && contentType.includes("application/json");
  if (dataType === "file" && !isAndroidJson) return { bytes: Buffer.from(String(data), "base64") };
  if (dataType === "formData") return multipartBody(data as readonly FormEntry[], contentType, platform);
  return { bytes: Buffer.from(typeof data === "string" ? data : JSON.stringify(data)) };
};

interface FormEntry {
  readonly type: "string" | "base64File";
  readonly key: string;
  readonly value: string;
  readonly fileName?: string;
  readonly contentType?: string;
}

const multipartBody = (entries: readonly FormEntry[], contentType: string, platform: PhonePlatform): NativeBody => {
  const given = /boundary="?([^";]+)"?/.exec(contentType)?.[1];
  const boundary = given ?? randomUUID();
  // Android writes one byte for each character of these lines: names outside Latin arrive garbled.
  const lines = (...texts: string[]): Buffer =>
    Buffer.from(texts.map((text) => `${text}\r\n`).join(""), platform === "android" ? "latin1" : "utf8");
  const parts = entries.flatMap(({ type, key, value, fileName, contentType: fileType }) => {
    const disposition = `Content-Disposition: form-data; name="${key}"`;
    const [head, content] =
      type === "base64File"
        ? [
            [
              `${disposition}; filename="${fileName}"`,
              `Content-Type: ${fileType}`,
              "Content-Transfer-Encoding: binary",
            ],
            Buffer.from(value, "base64"),
          ]
        : [[disposition], Buffer.from(value)];
    return [lines(`--${boundary}`, ...head, ""), content, lines("")];
  });
  return {
    bytes: Buffer.concat([...parts, lines(`--${boundary}--`)]),
    ...(given === undefined && { contentType: `multipart/form-data; boundary=${boundary}` }),
  };
};
