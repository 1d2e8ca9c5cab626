import { translateSyncError } from "#engine/language/translate-agent-message.ts";
import { genericModelErrorMessage } from "#engine/language/turn-failures.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { useAppStore } from "#ui/store/app-store.ts";
import type { CardFacts } from "../card-selectors.ts";

/** Why a turn has no answer. */
export const TurnError = ({ error, providerId }: { readonly error: string } & Pick<CardFacts, "providerId">) => {
  // The translation follows the language by itself, but only when this renders.
  useLanguage();
  return (
    <div className="detail-error" role="alert">
      <ActionIcon kind="warning" />
      <p className="select-text">{translateSyncError(error)}</p>
      {error === genericModelErrorMessage && <NextStep providerId={providerId} />}
    </div>
  );
};

/** A card does not keep what was wrong with its request. The provider's connection test finds that out. */
const NextStep = ({ providerId }: Pick<CardFacts, "providerId">) => {
  const { t } = useLanguage();
  const provider = useAppStore(({ providers }) => providers.find(({ id }) => id === providerId));
  if (!provider) return null;
  return (
    <p className="detail-error-step">
      {provider.managed
        ? t(
            "内置模型无需配置。请确认网络正常后重新发送，或换一个模型。",
            "Built-in models need no setup. Send it again when you are online, or choose another model.",
          )
        : t(
            `要查明原因，请在设置中编辑「${provider.name}」，点击“保存并测试连接”。`,
            `To find the cause, edit “${provider.name}” in Settings and press “Save and test connection”.`,
          )}
    </p>
  );
};
