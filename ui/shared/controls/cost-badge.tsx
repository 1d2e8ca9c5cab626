import "./cost-badge.css";

/** Each colour with the dearest multiplier it stands for. */
const colorSteps = [
  [0.1, "cyan"],
  [0.5, "teal"],
  [1, "green"],
  [2, "blue"],
  [5, "amber"],
  [10, "orange"],
  [25, "red"],
] as const;

const costSeparator = " · ";

/** A multiplier such as "0.64×" in the colour of its size; a range takes that of its upper end. */
const CostBadge = ({ label }: { readonly label: string }) => (
  <span className={`cost-badge cost-badge-${costColor(label)}`}>{label}</span>
);

const costColor = (label: string): string => {
  const numbers = label.endsWith("×") && label.match(/\d+(?:\.\d+)?/g);
  if (!numbers) return "unknown";
  const largest = Math.max(...numbers.map(Number));
  return colorSteps.find(([limit]) => largest <= limit)?.[1] ?? "rose";
};

/** A select's `renderLabel` that shows "name · cost" as a name and a badge, and any other text as it is. */
export const CostOptionLabel = (label: string) => {
  const split = label.lastIndexOf(costSeparator);
  if (split < 0) return label;
  return (
    <span className="cost-option-label">
      <span className="cost-option-name">{label.slice(0, split)}</span>{" "}
      <CostBadge label={label.slice(split + costSeparator.length)} />
    </span>
  );
};
