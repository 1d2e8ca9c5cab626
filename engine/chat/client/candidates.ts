import { genericModelErrorMessage } from "#engine/language/failures/turn-failures.ts";
import type { ResolvedProviderConfig } from "#engine/models/provider-config.ts";
import { isAbortError } from "#engine/shared/errors.ts";
import { errorStatus } from "./model-errors.ts";

/** The concrete models to try for a model id, in order. Fails when none is named. */
export const modelCandidates = (provider: ResolvedProviderConfig, modelId: string): readonly string[] => {
  const named = (ids: readonly string[]): readonly string[] => [...new Set(ids.map((id) => id.trim()).filter(Boolean))];
  const fallbacks = named(provider.modelFallbacks?.get(modelId) ?? []);
  const candidates = fallbacks.length > 0 ? fallbacks : named([modelId]);
  if (candidates.length === 0) throw new Error(genericModelErrorMessage);
  return candidates;
};

/** The first answer of the candidates. `isSettled` tells that the turn has begun to answer, and so must end as it is. */
export const tryCandidates = async <Answer>(
  candidates: readonly string[],
  attempt: (modelId: string) => Promise<Answer>,
  { signal, isSettled }: { readonly signal?: AbortSignal | undefined; readonly isSettled?: () => boolean } = {},
): Promise<Answer> => {
  let failure: unknown;
  for (const candidate of candidates) {
    try {
      signal?.throwIfAborted();
      return await attempt(candidate);
    } catch (error) {
      failure = error;
      if (signal?.aborted || isAbortError(error) || isSettled?.() || !shouldTryNextModel(error)) break;
    }
  }
  throw failure;
};

/** Whether another model may fare better: not where the account, the load or the vendor's machines are the reason. */
const shouldTryNextModel = (error: unknown): boolean => {
  const status = errorStatus(error);
  return status === undefined || status === 400 || status === 404 || status === 422;
};
