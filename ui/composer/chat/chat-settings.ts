import { pickText } from "#engine/language/language-store.ts";
import { type EffortChoice, modelEffortKey } from "#engine/models/effort/effort-levels.ts";
import { resolveEffortChoice, resolveEffortProfile } from "#engine/models/effort/effort-profile.ts";
import type { ModelRef, Settings } from "#engine/store/records/settings.ts";
import { supportsWebSearch } from "#ui/shared/models/model-cost.ts";
import { saveSettings } from "#ui/store/account/settings-actions.ts";
import type { AppState, Canvas, Provider } from "#ui/store/app-state.ts";
import { appStore, setBanner } from "#ui/store/app-store.ts";
import { setCanvasResponseMedia, setCanvasWebSearch } from "#ui/store/canvases/canvas-list.ts";
import { type ChatState, chatStore } from "./chat-store.ts";
import { chooseModel, keepModel, modelOfProvider, offeredProviders } from "./model-choice.ts";

/** How the next message is to be answered. */
export interface ChatOptions extends ModelRef {
  readonly effort: EffortChoice | undefined;
  readonly webSearch: boolean;
  readonly responseMedia: boolean;
}

/** Null while there is no model to talk to. */
export const chatOptionsOf = (
  state: AppState,
  { model: chosen, webSearch, responseMedia, guided }: ChatState,
): ChatOptions | null => {
  const provider = providerOf(state, chosen);
  if (!chosen || !provider?.models.includes(chosen.model)) return null;
  return {
    ...chosen,
    effort: effortOf(provider, chosen.model, guided ? withoutAdvancedMode(state.settings) : state.settings),
    webSearch: wantsWebSearch(state, webSearch) && supportsWebSearch(provider, chosen.model),
    responseMedia: wantsResponseMedia(state, responseMedia),
  };
};

/** The user chooses only in the advanced mode. Otherwise a model thinks as little as it can. */
export const effortOf = (provider: Provider, model: string, settings: Settings | null): EffortChoice | undefined =>
  resolveEffortChoice(
    resolveEffortProfile(provider, model, settings?.customReasoningEffortsByModel),
    settings?.chatAdvancedMode === true,
    settings?.reasoningEffortByModel[modelEffortKey(provider.id, model)],
  );

const withoutAdvancedMode = (settings: Settings | null): Settings | null =>
  settings && { ...settings, chatAdvancedMode: false };

export const providerOf = ({ providers }: AppState, chosen: ModelRef | null): Provider | undefined =>
  providers.find(({ id }) => id === chosen?.providerId);

/** Each canvas has a choice of its own. */
export const wantsWebSearch = (state: AppState, ownChoice: boolean | null): boolean =>
  openCanvasOf(state)?.webSearch ?? ownChoice ?? state.settings?.webSearchDefault ?? true;

export const wantsResponseMedia = (state: AppState, ownChoice: boolean): boolean =>
  openCanvasOf(state)?.responseMediaEnabled ?? ownChoice;

const openCanvasOf = ({ canvases, currentCanvasId }: AppState): Canvas | undefined =>
  canvases.find(({ id }) => id === currentCanvasId);

/** Keeps the chosen model in line with the account's providers and settings, until the returned function is called. */
export const followModelSettings = (): (() => void) => {
  updateModel(appStore.getState());
  return appStore.subscribe((state, before) => {
    // Settings change for many reasons. A model that was just picked must outlast those until it is saved itself.
    const hasNewSelection = !isSameModel(state.settings?.lastModelSelection, before.settings?.lastModelSelection);
    if (hasNewSelection || state.providers !== before.providers) updateModel(state);
  });
};

export const updateModel = ({ providers, settings }: AppState): void => {
  const { model: current, guided } = chatStore.getState();
  const offered = offeredProviders(providers);
  // The guide's own model outlasts the selection that the account has stored.
  const model = (guided && keepModel(offered, current)) || chooseModel(offered, settings, current);
  if (!isSameModel(model, current)) chatStore.setState({ model });
};

const isSameModel = (first: ModelRef | null | undefined, second: ModelRef | null | undefined): boolean =>
  first?.providerId === second?.providerId && first?.model === second?.model;

export const pickProvider = (providerId: string): void => {
  const { providers, settings } = appStore.getState();
  const provider = providers.find(({ id }) => id === providerId);
  if (provider) pickModel(modelOfProvider(provider, settings, chatStore.getState().model));
};

export const pickModel = (model: ModelRef): void => {
  chatStore.setState({ model });
  // The choice holds here all the same, and the next message stores it again.
  saveSettings({ lastModelSelection: model }).catch(() => undefined);
};

export const pickEffort = ({ providerId, model }: ModelRef, effort: EffortChoice): void => {
  const stored = appStore.getState().settings?.reasoningEffortByModel;
  saveSettings({ reasoningEffortByModel: { ...stored, [modelEffortKey(providerId, model)]: effort } }).catch(() =>
    setBanner(pickText("推理强度保存失败，请重试。", "Could not save reasoning effort. Please retry.")),
  );
};

/** For the open canvas, and for all that are begun from now on. */
export const toggleWebSearch = (): void => {
  const state = appStore.getState();
  const webSearch = !wantsWebSearch(state, chatStore.getState().webSearch);
  chatStore.setState({ webSearch });
  saveSettings({ webSearchDefault: webSearch }).catch(() =>
    setBanner(pickText("联网偏好保存失败，请重试。", "Could not save the web search preference. Please retry.")),
  );
  if (state.currentCanvasId) void setCanvasWebSearch(state.currentCanvasId, webSearch);
};

/** For the open canvas, or else for the next one. */
export const toggleResponseMedia = (): void => {
  const state = appStore.getState();
  const responseMedia = !wantsResponseMedia(state, chatStore.getState().responseMedia);
  if (state.currentCanvasId) void setCanvasResponseMedia(state.currentCanvasId, responseMedia);
  else chatStore.setState({ responseMedia });
};
