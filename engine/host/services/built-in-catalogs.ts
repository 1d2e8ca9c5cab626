/*
 * Keeps one model list per built-in provider, in memory and in the repository, and builds the
 * providers from it on demand. A refresh gets a token, asks the vendors, and hands the lists that
 * arrived to a single step that merges and saves them. Vendors on the Ark route are asked with one
 * request and share its outcome; each other provider has a request of its own. A list that did not
 * arrive is left out of the merge, so the former one stays in use.
 */
import { providerFailures } from "#engine/language/failures/provider-failures.ts";
import { arkVendorProviderIds, builtInProviderIds, doubaoProviderId } from "#engine/models/built-in/provider-table.ts";
import { fetchArkVendorModels, fetchBuiltInModels, missingAnswer } from "#engine/models/catalog/model-listing.ts";
import { buildManagedProvider, type ManagedProvider } from "#engine/models/providers/managed-providers.ts";
import { timeoutSignal } from "#engine/shared/async.ts";
import { attemptAction } from "#engine/shared/attempt-action.ts";
import { createError } from "#engine/shared/failures.ts";
import type { BundledModelLists } from "#engine/store/repository/model-cache-operations.ts";
import type { WorkspaceRepository } from "#engine/store/repository/workspace-repository.ts";

/**
 * Each listing starts its own signal with this limit, so a slow vendor does not use up the time of
 * another.
 */
const listingLimitMs = 10_000;

/** The models that the built-in providers offer, as last fetched. They are kept for the next start. */
export class BuiltInCatalogs {
  readonly #repo: WorkspaceRepository;
  /**
   * Called anew for each refresh, because a token kept from the start could belong to a session
   * that is over.
   */
  readonly #accessToken: () => Promise<string>;
  #builtInModelLists: BundledModelLists;
  #refreshing: Promise<void> | null = null;

  static async open(repo: WorkspaceRepository, accessToken: () => Promise<string>): Promise<BuiltInCatalogs> {
    return new BuiltInCatalogs(repo, accessToken, await repo.getCachedBundledProviderModels());
  }

  /**
   * Private, because the saved lists must be read before an instance can answer providers();
   * open() waits for them.
   */
  private constructor(repo: WorkspaceRepository, accessToken: () => Promise<string>, lists: BundledModelLists) {
    this.#repo = repo;
    this.#accessToken = accessToken;
    this.#builtInModelLists = lists;
  }

  /** All built-in providers that this build can reach. */
  providers(): readonly ManagedProvider[] {
    return builtInProviderIds.map((id) => this.#provider(id)).filter(({ baseUrl }) => baseUrl !== "");
  }

  /** Asks every vendor anew; one that does not answer keeps its list. Fails while nobody is signed in, or when none does. */
  runBuiltInCatalogRefresh(): Promise<void> {
    // Callers that come during a refresh share its promise and its outcome. It is cleared after a
    // failure too, otherwise later calls would get the same rejection again without asking.
    this.#refreshing ??= this.#refreshBuiltInCatalogs().finally(() => {
      this.#refreshing = null;
    });
    return this.#refreshing;
  }

  /** Asks the vendor of one provider anew. A failure is meant for the user. */
  async refreshModels(providerId: string): Promise<ManagedProvider> {
    if (!builtInProviderIds.includes(providerId)) throw createError(providerFailures.notListable);
    const token = await this.#accessToken();
    if (arkVendorProviderIds.includes(providerId)) {
      const found = await fetchArkVendorModels(token, timeoutSignal(listingLimitMs));
      // The answer covers the whole route, so it is kept before the check below. When the provider
      // asked for is absent, its list is now empty and the others are up to date, though the call
      // fails.
      await this.#keep(arkLists(found));
      if (!found.has(providerId)) throw createError(providerFailures.nothingOffered);
    } else {
      await this.#keep(await fetchList(providerId, token));
    }
    return this.#provider(providerId);
  }

  #provider(id: string): ManagedProvider {
    return buildManagedProvider(id, this.#builtInModelLists[id]);
  }

  async #refreshBuiltInCatalogs(): Promise<void> {
    const token = await this.#accessToken();
    const ownRoutes = builtInProviderIds.filter((id) => !arkVendorProviderIds.includes(id));
    // Waits for every outcome, so one failed vendor does not discard the lists of the others. The
    // Ark route counts as one outcome here, however many providers it covers.
    const outcomes = await Promise.allSettled([
      fetchArkVendorModels(token, timeoutSignal(listingLimitMs))
        .then(arkLists)
        .then(unlessRemembered(doubaoProviderId)),
      ...ownRoutes.map((id) => fetchList(id, token).then(unlessRemembered(id))),
    ]);
    const found = outcomes.flatMap((outcome) => (outcome.status === "fulfilled" ? [outcome.value] : []));
    const [failure] = outcomes.filter((outcome) => outcome.status === "rejected");
    if (failure) console.warn("部分内置模型目录刷新失败，将保留上次成功缓存并在下次读取时重试");
    // With one list found and two requests failed, the refresh succeeds with a warning. With none
    // found, it throws the first failure in the order of the requests, not in the order of time.
    if (failure && found.length === 0) throw failure.reason;
    await this.#keep(Object.assign({}, ...found));
  }

  async #keep(lists: BundledModelLists): Promise<void> {
    // Only the ids in the new lists are replaced. Memory changes before the save begins, so
    // providers() does not wait for the disk.
    this.#builtInModelLists = { ...this.#builtInModelLists, ...lists };
    await attemptAction("保存内置模型目录缓存", () => this.#repo.saveCachedBundledProviderModels(lists));
  }
}

const fetchList = async (providerId: string, token: string): Promise<BundledModelLists> => ({
  [providerId]: await fetchBuiltInModels(providerId, token, timeoutSignal(listingLimitMs)),
});

const unlessRemembered =
  (providerId: string) =>
  (lists: BundledModelLists): BundledModelLists => {
    // A listing can resolve although the vendor gave no answer. Throwing the reason turns it into
    // a rejected outcome, so that such a list is neither counted as found nor saved.
    const reason = missingAnswer(providerId);
    if (reason !== undefined) throw reason;
    return lists;
  };

/** The providers of the Ark route are listed together: one that has no models now is not among those found. */
const arkLists = (found: ReadonlyMap<string, readonly string[]>): BundledModelLists =>
  Object.fromEntries(arkVendorProviderIds.map((id) => [id, found.get(id) ?? []]));
