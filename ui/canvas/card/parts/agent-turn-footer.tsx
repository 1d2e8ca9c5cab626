/*
 * Closes an agent's turn with the time it took and, on request, a button that copies the answer.
 * The exported component decides whether there is a footer at all and checks the duration; two
 * inner ones differ in whether they read the answer from the store. The copy button keeps its own
 * short-lived state, and is keyed by the answer so that another text starts with a fresh button.
 */
import { useEffect, useState } from "react";
import { pickLanguage } from "#engine/language/language-store.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import { isAgentProvider } from "#engine/shared/identifiers.ts";
import type { Language } from "#engine/shared/language-choice.ts";
import { useScopedRequest } from "#ui/shared/requests/use-scoped-request.ts";
import type { Card } from "#ui/store/app-state.ts";
import { useCard } from "#ui/store/app-store.ts";
import { keptFromCanvas } from "../../canvas-events.ts";
import "./agent-turn-footer.css";

interface AgentTurnFooterProps {
  /**
   * The answer is not among these fields. The variant with a copy button looks it up by `id`.
   */
  readonly card: Pick<Card, "id" | "providerId" | "status" | "codexDurationMs">;
  readonly showCopy?: boolean;
}

/** Below an agent's finished turn: how long it worked, and its answer to take along. */
export const AgentTurnFooter = ({ card, showCopy = true }: AgentTurnFooterProps) => {
  const { providerId, status, codexDurationMs = -1 } = card;
  if (!isAgentProvider(providerId) || status === "streaming") return null;
  // Refuses NaN, infinity, fractions and negative numbers, among them the -1 that stands for a
  // missing duration. Zero is valid and reads as less than a second.
  const worked = Number.isSafeInteger(codexDurationMs) && codexDurationMs >= 0 ? codexDurationMs : null;
  // Two components, because a hook cannot be called conditionally. Without the copy button, the
  // footer does not subscribe to the card's text.
  return showCopy ? <FooterWithCopy nodeId={card.id} worked={worked} /> : <Footer worked={worked} />;
};

interface FooterProps {
  /** In milliseconds; null when unknown. */
  readonly worked: number | null;
  /** The answer to copy. */
  readonly answer?: string | undefined;
}

const FooterWithCopy = ({ nodeId, worked }: FooterProps & { readonly nodeId: string }) => (
  <Footer worked={worked} answer={useCard(nodeId)?.assistantMessage} />
);

const Footer = ({ worked, answer = "" }: FooterProps) => {
  const { language } = useLanguage();
  // An answer of nothing but white space counts as empty. If the time is unknown too, the whole
  // footer is left out.
  const hasCopy = answer.trim() !== "";
  if (worked === null && !hasCopy) return null;
  return (
    <div className="agent-footer" data-codex-turn-time="">
      {worked !== null && <span>{formatWorkedFor(worked, language)}</span>}
      {hasCopy && <CopyButton key={answer} text={answer} />}
    </div>
  );
};

/**
 * Drops fractions of a second and parts that are zero. 3,725,900 ms become 3,725 s, which is 1
 * hour, 62 % 60 = 2 minutes and 5 seconds: "Worked for 1h 2m 5s". 7,200,000 ms give just "Worked
 * for 2h". Below one second all parts would be zero, hence the separate answer.
 */
const formatWorkedFor = (milliseconds: number, language: Language): string => {
  const total = Math.floor(milliseconds / 1_000);
  if (total < 1) return pickLanguage(language, "耗时不到 1 秒", "Worked for <1s");
  const [hours, minutes, seconds] = [Math.floor(total / 3_600), Math.floor(total / 60) % 60, total % 60];
  const parts = [
    hours > 0 && pickLanguage(language, `${hours} 小时`, `${hours}h`),
    minutes > 0 && pickLanguage(language, `${minutes} 分`, `${minutes}m`),
    seconds > 0 && pickLanguage(language, `${seconds} 秒`, `${seconds}s`),
  ];
  return [pickLanguage(language, "耗时", "Worked for"), ...parts.filter(Boolean)].join(" ");
};

const successMs = 2_000;

const CopyButton = ({ text }: { readonly text: string }) => {
  const { t } = useLanguage();
  const [isCopied, setCopied] = useState(false);
  const { error, run } = useScopedRequest("", { oneAtATime: true });
  // Takes the "Copied" label back after `successMs`. The cleanup clears the timer if the button
  // goes first. A further copy in that time leaves `isCopied` true, so it does not prolong the
  // label.
  useEffect(() => {
    if (!isCopied) return undefined;
    // The third argument is handed to the callback, so this calls `setCopied(false)`.
    const timer = setTimeout(setCopied, successMs, false);
    return () => clearTimeout(timer);
  }, [isCopied]);
  const label = isCopied ? "Copied" : t("复制回复", "Copy reply");
  return (
    <span {...keptFromCanvas}>
      {error !== null && <span role="alert">{t("复制失败，请重试", "Copy failed; please retry")}</span>}
      <button
        type="button"
        data-agent-copy=""
        aria-label={label}
        title={label}
        onClick={() =>
          void run(
            () => navigator.clipboard.writeText(text),
            () => setCopied(true),
          )
        }
      >
        {label}
      </button>
    </span>
  );
};
