/*
 * Draws the composer's selects for the provider, the model and, in advanced mode, the reasoning
 * effort. ModelSelects reads the chosen model from the chat store, finds its provider in the app
 * store and hands both down. The selects keep no choice of their own: they show what they are
 * given or read from the stores, and pass a change to the pick functions of chat-settings. Prices
 * in the labels come from relativeModelCost, which needs the effort profile of the model.
 */
import { useMemo } from "react";
import { pickLanguage } from "#engine/language/language-store.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import { type EffortChoice, isEffortLevel } from "#engine/models/effort/effort-levels.ts";
import { resolveEffortProfile } from "#engine/models/effort/effort-profile.ts";
import { providerDisplayName } from "#engine/models/providers/managed-providers.ts";
import type { Language } from "#engine/shared/language-choice.ts";
import type { ModelRef } from "#engine/store/records/settings.ts";
import { CostOptionLabel } from "#ui/shared/controls/cost-badge.tsx";
import { PlainSelect, ReasoningEffortSelect } from "#ui/shared/controls/icon-select.tsx";
import { type CostMultiplier, formatCostMultiplier, relativeModelCost } from "#ui/shared/models/model-cost.ts";
import { modelLabelWithoutProvider } from "#ui/shared/models/model-names.ts";
import type { Provider } from "#ui/store/app-state.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { useIsSending } from "../draft/draft-store.ts";
import { effortOf, pickEffort, pickModel, pickProvider, providerOf } from "./chat-settings.ts";
import { useChatStore } from "./chat-store.ts";
import { offeredProviders } from "./model-choice.ts";

interface SelectProps {
  readonly provider: Provider;
  readonly chosen: ModelRef;
  readonly disabled: boolean;
}

/** Who answers, and how hard it thinks. Models and efforts carry their cost beside that of a usual request. */
export const ModelSelects = () => {
  const chosen = useChatStore(({ model }) => model);
  const provider = useAppStore((state) => providerOf(state, chosen));
  const guided = useChatStore((state) => state.guided);
  // Settings may be null, hence the comparison with true. The guide hides the effort even from an
  // account in advanced mode.
  const isAdvanced = useAppStore(({ settings }) => settings?.chatAdvancedMode === true) && !guided;
  // The selects are locked while a message is being sent.
  const disabled = useIsSending();
  if (!chosen || !provider) return null;
  const props = { provider, chosen, disabled };
  return (
    <>
      <ProviderSelect {...props} />
      <ModelSelect {...props} />
      {isAdvanced && <EffortSelect {...props} />}
    </>
  );
};

const ProviderSelect = ({ provider, disabled }: SelectProps) => {
  const { t, language } = useLanguage();
  // The selector returns the store's own list and the filtering is done outside it, because
  // filtering makes a new array on each call, which would pass for a change of state.
  const offered = offeredProviders(useAppStore(({ providers }) => providers));
  // A group without members is dropped, so that no heading stands over nothing.
  const groups = [
    { label: t("内置模型", "Built-in models"), members: offered.filter(({ managed }) => managed) },
    { label: t("我的 Provider", "My providers"), members: offered.filter(({ managed }) => !managed) },
  ].filter(({ members }) => members.length > 0);
  return (
    <PlainSelect
      className="composer-provider"
      aria-label={t("模型服务商", "Model provider")}
      value={provider.id}
      disabled={disabled}
      onChange={({ target }) => pickProvider(target.value)}
    >
      {groups.map(({ label, members }) => (
        <optgroup key={label} label={label}>
          {members.map((member) => (
            <option key={member.id} value={member.id}>
              {providerDisplayName(member, language === "en")}
            </option>
          ))}
        </optgroup>
      ))}
    </PlainSelect>
  );
};

const ModelSelect = ({ provider, chosen, disabled }: SelectProps) => {
  const { t, language } = useLanguage();
  // Read outside the memo because the options depend on it. The chosen model is not among the
  // dependencies: picking another model of the same provider builds no options anew.
  const customEfforts = useCustomEfforts();
  // A provider of the user's own may list hundreds.
  const options = useMemo(() => {
    const providerName = providerDisplayName(provider, language === "en");
    return provider.models.map((model) => {
      // Priced with the effort off, and only the model's share is shown. The effort's share stands
      // in the options of the effort select.
      const cost = relativeModelCost(provider, model, "off", resolveEffortProfile(provider, model, customEfforts));
      return (
        <option key={model} value={model}>
          {withCost(modelLabelWithoutProvider(model, providerName, language), cost?.model, language)}
        </option>
      );
    });
  }, [provider, customEfforts, language]);
  return (
    <PlainSelect
      className="cost-select composer-model"
      aria-label={t("模型", "Model")}
      value={chosen.model}
      disabled={disabled}
      renderLabel={CostOptionLabel}
      onChange={({ target }) => pickModel({ providerId: provider.id, model: target.value })}
    >
      {options}
    </PlainSelect>
  );
};

const EffortSelect = ({ provider, chosen, disabled }: SelectProps) => {
  const { t, language } = useLanguage();
  const profile = resolveEffortProfile(provider, chosen.model, useCustomEfforts());
  // May yield nothing, in which case the select shows "off".
  const effort = useAppStore(({ settings }) => effortOf(provider, chosen.model, settings));
  // A model without a profile has no effort to choose. This return has to stay below the hooks,
  // which React needs to run in the same order on each render.
  if (!profile) return null;
  // A value that isEffortLevel does not accept is ignored, and nothing is picked.
  return (
    <ReasoningEffortSelect
      className="cost-select composer-reasoning"
      aria-label={t("推理强度", "Reasoning effort")}
      value={effort ?? "off"}
      disabled={disabled}
      renderLabel={CostOptionLabel}
      onChange={({ target }) => isEffortLevel(target.value) && pickEffort(chosen, target.value)}
    >
      {profile.options.map((option) => (
        <option key={option} value={option}>
          {withCost(
            t(...effortLabels[option]),
            relativeModelCost(provider, chosen.model, option, profile)?.effort,
            language,
          )}
        </option>
      ))}
    </ReasoningEffortSelect>
  );
};

/**
 * Shared by the model and effort selects, so that both work out their prices from the same custom
 * efforts.
 */
const useCustomEfforts = () => useAppStore(({ settings }) => settings?.customReasoningEffortsByModel);

/**
 * The Record type demands a label for each EffortChoice, so a new one fails to compile until it is
 * named here. The pairs are spread into t, which takes the Chinese text first.
 */
const effortLabels: Readonly<Record<EffortChoice, readonly [chinese: string, english: string]>> = {
  off: ["关闭", "Off"],
  none: ["无推理", "None"],
  minimal: ["最低", "Minimal"],
  low: ["低", "Low"],
  medium: ["中", "Medium"],
  high: ["高", "High"],
  xhigh: ["很高", "Extra high"],
  max: ["最高", "Max"],
  auto: ["自动", "Auto"],
};

/**
 * Tests for undefined itself, so a cost that is merely falsy would still be formatted and not be
 * called unknown.
 */
const withCost = (name: string, cost: CostMultiplier["model" | "effort"] | undefined, language: Language): string =>
  `${name} · ${cost === undefined ? pickLanguage(language, "价格未知", "Price unknown") : formatCostMultiplier(cost)}`;
