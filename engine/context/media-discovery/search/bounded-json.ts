import { readBodyWithin } from "#engine/shared/response-body.ts";
import { parseJson } from "#engine/store/records/json-values.ts";

const maxJsonBytes = 1_000_000;

/** What a catalogue answers; undefined for anything that is no JSON of a sensible size. */
export const readBoundedJson = async (response: Response): Promise<unknown> => {
  if (!/json/i.test(response.headers.get("content-type") ?? "")) return undefined;
  const bytes = await readBodyWithin(response, maxJsonBytes);
  return bytes ? parseJson(new TextDecoder().decode(bytes)) : undefined;
};
