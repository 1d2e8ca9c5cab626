/*
 * Draws one progress report as a label, a bar, a percentage, byte counts and, after a failure, the
 * reason. The percentage is worked out once and steers the rest: when it is null, the bar shows no
 * amount and the byte text leaves out the total.
 */
import type { UpdateProgressState } from "#engine/host/updates/update-progress.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import { ProgressBar } from "#ui/shared/controls/progress-bar.tsx";
import { NoticeLine } from "#ui/shared/panel/notice-line.tsx";
import { describeInstallError, isAdminAuthorizationCancelled } from "./install-errors.ts";
import { isDownload, phaseText, updateProgressPercent } from "./update-phases.ts";
import "#ui/shared/panel/wait-box.css";

interface UpdateProgressViewProps {
  readonly progress: UpdateProgressState;
  readonly android: boolean;
}

export const UpdateProgressView = ({ progress, android }: UpdateProgressViewProps) => {
  const { t } = useLanguage();
  const { phase, error } = progress;
  const hasFailed = phase === "error";
  // Leaves early with a plain notice, so a cancelled authorization gets neither the "Update
  // failed" label nor the red tone.
  if (hasFailed && error && isAdminAuthorizationCancelled(error)) {
    return <NoticeLine>{describeInstallError(error)}</NoticeLine>;
  }
  const label = t(...phaseText(phase, android));
  const percent = updateProgressPercent(progress);
  return (
    <div className="wait-box update-progress" aria-live="polite">
      <p>{label}</p>
      {!hasFailed && phase !== "installer-opened" && <Bar label={label} percent={percent} />}
      {percent !== null && <small>{percent}%</small>}
      {isDownload(progress) && <small>{t(...downloadText(progress, percent !== null))}</small>}
      {hasFailed && error && <NoticeLine tone="red">{describeInstallError(error)}</NoticeLine>}
    </div>
  );
};

/**
 * Without a percentage the element has the progressbar role but no current value, which tells
 * assistive technology that the amount is unknown; the label is read out instead.
 */
const Bar = ({ label, percent }: { readonly label: string; readonly percent: number | null }) =>
  percent === null ? (
    <span className="ferry-line" role="progressbar" aria-label={label} aria-valuetext={label} />
  ) : (
    <ProgressBar label={label} percent={percent} />
  );

/**
 * Both languages share the text when the total is known, since it holds only numbers and a unit.
 */
const downloadText = (
  { downloadedBytes = 0, totalBytes = 0 }: UpdateProgressState,
  isTotalKnown: boolean,
): readonly [chinese: string, english: string] => {
  const done = megabytes(downloadedBytes);
  const ofTotal = `${done} / ${megabytes(totalBytes)} MB`;
  if (isTotalKnown) return [ofTotal, ofTotal];
  // Nothing is said until the first bytes have arrived.
  return downloadedBytes > 0 ? [`已下载 ${done} MB`, `Downloaded ${done} MB`] : ["", ""];
};

/**
 * Counts 1024 × 1024 bytes as one megabyte: 5,242,880 becomes "5.0".
 */
const megabytes = (bytes: number): string => (bytes / 1_048_576).toFixed(1);
