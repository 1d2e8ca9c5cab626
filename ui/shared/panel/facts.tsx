import "./facts.css";

interface FactsProps {
  readonly facts: readonly { readonly label: string; readonly value: string | number | null | undefined }[];
  /** Stands in place of a value that is not known. */
  readonly missing?: string;
}

/** Names at the left, values at the right. The labels must differ. */
export const Facts = ({ facts, missing = "" }: FactsProps) => (
  <dl className="facts">
    {facts.map(({ label, value = null }) => {
      const isMissing = value === null || value === "";
      return (
        <div key={label}>
          <dt>{label}</dt>
          <dd className={isMissing ? "is-missing" : undefined}>{isMissing ? missing : value}</dd>
        </div>
      );
    })}
  </dl>
);
