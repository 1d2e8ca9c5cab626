import { useLanguage } from "#engine/language/use-language.ts";
import { AppLogo } from "#ui/shared/icons/app-logo.tsx";
import "./coach-step.css";

interface CoachStepProps {
  readonly step: number;
  readonly total: number;
  /** What the step is about, where the guide goes on in a dialog. */
  readonly topic?: string;
}

/** The line over each of the guide's texts: whose they are, and how far it still is. */
export const CoachStep = ({ step, total, topic }: CoachStepProps) => {
  const { t } = useLanguage();
  const parts = [t("操作指引", "GETTING STARTED"), `${step}/${total}`, topic];
  return (
    <p className="coach-step">
      <AppLogo />
      <span>{parts.filter(Boolean).join(" · ")}</span>
    </p>
  );
};
