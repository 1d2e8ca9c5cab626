import { translateError } from "#engine/language/translate-error.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { UpdateHintButton } from "../../card/parts/update-hint-button.tsx";

/** Why a turn has no answer. */
export const TurnError = ({ error }: { readonly error: string }) => {
  // The translation follows the language by itself, but only when this renders.
  useLanguage();
  return (
    <div className="detail-error" role="alert">
      <ActionIcon kind="warning" />
      <p className="select-text">{translateError(error)}</p>
      <UpdateHintButton error={error} />
    </div>
  );
};
