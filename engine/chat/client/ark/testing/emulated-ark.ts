import { createModelHost } from "#emulators/models/model-host.ts";
import { noWait } from "#emulators/models/pace.ts";
import { createNetwork } from "#emulators/network/in-process-network.ts";
import type { ResolvedProviderConfig } from "#engine/models/provider-config.ts";
import type { WebViewHttp } from "#engine/platform/platform.ts";
import { requestClassOver } from "./fetched-request.ts";

/** Ark with its models, on a network that can be made to fail, and the phone's ways to reach it. */
export const createEmulatedArk = () => {
  const network = createNetwork([createModelHost({ pace: noWait })]);
  const http: WebViewHttp = {
    webViewFetch: network.fetch,
    webViewXhr: requestClassOver(network.fetch),
    interceptedTarget: () => null,
  };
  const provider: ResolvedProviderConfig = {
    id: "ark",
    type: "openai-compatible",
    name: "豆包",
    baseUrl: "https://models.mossferry.test/ark/api/v3",
    apiKey: "account-token",
    authMode: "bearer",
    models: [],
    webSearchModelIds: [" doubao-seed-2-0-lite-260215 ", "", "doubao-seed-2-0-mini-260215"],
  };
  return {
    faults: network.faults,
    fetch: network.fetch,
    http,
    provider,
    /** The bodies received so far. */
    sent: () => network.faults.received().map(({ body }) => JSON.parse(body)),
  };
};
