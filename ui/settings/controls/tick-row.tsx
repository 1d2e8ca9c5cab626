import type { ReactNode } from "react";
import "./tick-row.css";

export interface TickRowProps {
  readonly label: string;
  readonly checked: boolean;
  readonly onChange: () => unknown;
  /** Stands at the end of the row. */
  readonly help?: ReactNode;
  readonly "data-onboarding-advanced"?: true;
}

export const TickRow = ({ label, checked, onChange, help, ...marks }: TickRowProps) => (
  <div className="setting-tick">
    <label className="check-row" {...marks}>
      <input type="checkbox" checked={checked} onChange={onChange} />
      {label}
    </label>
    {help}
  </div>
);
