import type { ConnectionTest } from "#engine/chat/client/model-turn.ts";
import { providerFailures } from "#engine/language/failures/provider-failures.ts";
import { isBuiltInProviderId } from "#engine/models/built-in/provider-table.ts";
import type { ManagedProvider } from "#engine/models/providers/managed-providers.ts";
import { prefixedError } from "#engine/shared/errors.ts";
import { failureText } from "#engine/shared/failures.ts";
import type { ProviderView } from "#engine/store/records/record-views.ts";
import type { ProviderSaveRequest } from "#engine/store/repository/provider-operations.ts";
import type { WorkspaceServices } from "../../services/workspace-services.ts";

export type ProviderApi = ReturnType<typeof createProviderApi>;

/** One of the app's own, with `managed` true, or one of the user's. */
export type ListedProvider = ManagedProvider | ProviderView;

/** A provider's key goes in here and never comes out again. */
export const createProviderApi = ({
  repo,
  catalogs,
  models,
  resolveProvider,
}: Pick<WorkspaceServices, "repo" | "catalogs" | "models" | "resolveProvider">) => {
  /** The built-in ones first. */
  const list = async (): Promise<readonly ListedProvider[]> => {
    const own = await repo.listProviders();
    return [...catalogs.providers(), ...own.filter(({ id }) => !isBuiltInProviderId(id))];
  };

  return {
    list,

    /** The same, after the built-in ones were asked for their models. Fails while nobody is signed in, or when none answers. */
    refreshOnStartup: async (): Promise<readonly ListedProvider[]> => {
      await catalogs.runBuiltInCatalogRefresh();
      return list();
    },

    /** Creates a provider, or changes the one with the request's id. */
    save: (request: ProviderSaveRequest): Promise<ProviderView> => repo.saveProvider(request),

    delete: (providerId: string): Promise<void> => repo.deleteProvider(providerId),

    /** Whether the model answers. The message is for the user either way. */
    test: async (providerId: string, modelId: string): Promise<ConnectionTest> => {
      const provider = await repo.getProviderConfig(providerId);
      if (!provider) return { ok: false, message: failureText(providerFailures.unavailable) };
      if (!modelId.trim()) return { ok: false, message: failureText(providerFailures.modelIdMissing) };
      try {
        return await models.testProviderConnection(await resolveProvider(provider), modelId);
      } catch (error) {
        return { ok: false, message: prefixedError(error, failureText(providerFailures.signInFailed)) };
      }
    },

    /** Asks a built-in provider for its models. */
    refreshModels: (providerId: string): Promise<ManagedProvider> => catalogs.refreshModels(providerId),
  };
};
