import { useLanguage } from "#engine/language/use-language.ts";
import { Tooltip } from "#ui/shared/controls/tooltip.tsx";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { useAppStore } from "#ui/store/app-store.ts";
import { selectCanvasFacts } from "../draft/canvas-facts.ts";
import { useIsSending } from "../draft/draft-store.ts";
import { useAgentTarget } from "./target/agent-target.ts";

interface PastSessionsButtonProps {
  readonly marker: `data-${string}`;
  readonly explanation: string;
  /** Why the chosen computer cannot show its history. */
  readonly refusal: string | null;
  readonly onPress: () => void;
}

/** For conversations that began at the computer. A canvas with cards has one of its own. */
export const PastSessionsButton = ({ marker, explanation, refusal, onPress }: PastSessionsButtonProps) => {
  const { t } = useLanguage();
  const hasCards = useAppStore((state) => selectCanvasFacts(state).hasCards);
  const isOnline = useAgentTarget(({ target }) => target?.online === true);
  const isSending = useIsSending();
  if (hasCards) return null;
  return (
    <Tooltip text={refusal ?? explanation}>
      <button
        type="button"
        className="composer-tool-button"
        {...{ [marker]: "" }}
        aria-label={t("读取已有 Session", "Browse existing sessions")}
        aria-haspopup="dialog"
        disabled={refusal !== null || !isOnline || isSending}
        onClick={onPress}
      >
        <ActionIcon kind="history" />
      </button>
    </Tooltip>
  );
};
