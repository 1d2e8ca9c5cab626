import { parseJson } from "#engine/shared/plain-data.ts";
import { readBodyWithin } from "#engine/shared/response-body.ts";

const maxJsonBytes = 1_000_000;

/** What a catalogue answers; undefined for anything that is no JSON of a sensible size. */
export const readBoundedJson = async (response: Response): Promise<unknown> => {
  if (!/json/i.test(response.headers.get("content-type") ?? "")) return undefined;
  const bytes = await readBodyWithin(response, maxJsonBytes);
  return bytes ? parseJson(new TextDecoder().decode(bytes)) : undefined;
};
