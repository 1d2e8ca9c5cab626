import { type ReactNode, useState } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import "./collapsible-section.css";

interface CollapsibleSectionProps {
  readonly title: string;
  readonly children: ReactNode;
}

/** Its content comes with the first opening, and stays. */
export const CollapsibleSection = ({ title, children }: CollapsibleSectionProps) => {
  const { t } = useLanguage();
  const [wasOpened, setWasOpened] = useState(false);
  return (
    <details
      className="collapsible"
      aria-label={t(`${title} 设置`, `${title} settings section`)}
      onToggle={({ target, currentTarget }) => target === currentTarget && currentTarget.open && setWasOpened(true)}
    >
      <summary>
        <h4>{title}</h4>
        <ActionIcon kind="chevron-down" />
      </summary>
      {wasOpened && children}
    </details>
  );
};
