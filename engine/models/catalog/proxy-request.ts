import { untilAborted } from "#engine/shared/async.ts";
import { clientHeaders } from "#engine/shared/build-settings.ts";

/** Asks the model proxy for JSON. On the phone the bridge sends this, and it does not heed signals. */
export const getFromModelProxy = (
  url: string,
  accessToken: string,
  signal: AbortSignal | undefined,
  refusedMessage: (status: number) => string,
): Promise<unknown> => {
  const answer = async (): Promise<unknown> => {
    const headers = { ...clientHeaders, Accept: "application/json", Authorization: `Bearer ${accessToken}` };
    const response = await fetch(url, { headers, signal });
    if (!response.ok) throw new Error(refusedMessage(response.status));
    return response.json();
  };
  return untilAborted(answer(), signal);
};
