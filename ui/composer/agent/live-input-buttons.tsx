import { useLanguage } from "#engine/language/use-language.ts";
import type { PendingInput } from "#engine/remote/devices/device-records.ts";
import "./agent-parts.css";

interface LiveInputButtonsProps {
  readonly steerDisabled: boolean;
  readonly queueDisabled: boolean;
  readonly onSend: (mode: PendingInput["mode"]) => void;
}

/** While a turn runs, a message can join it or wait for its end. */
export const LiveInputButtons = ({ steerDisabled, queueDisabled, onSend }: LiveInputButtonsProps) => {
  const { t } = useLanguage();
  return (
    <div className="composer-live-input-actions">
      <button type="button" className="button button-line" disabled={steerDisabled} onClick={() => onSend("steer")}>
        {t("并入当前轮次", "Append to current turn")}
      </button>
      <button type="button" className="button button-line" disabled={queueDisabled} onClick={() => onSend("queue")}>
        {t("排队下一轮", "Queue next turn")}
      </button>
    </div>
  );
};
