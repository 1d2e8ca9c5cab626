/*
 * Renders a path as a row of buttons, each of which calls `onGo` with the full path of its own
 * folder. The row is keyed by the path, so going elsewhere mounts a new element, and the ref
 * callback scrolls that one to its end.
 */
import { Fragment } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { splitPathBreadcrumbs } from "./folder-path.ts";

interface BreadcrumbsProps {
  readonly path: string;
  readonly disabled: boolean;
  readonly onGo: (path: string) => void;
}

/** The folders on the way down to this one. Of a long way the end is in sight. */
export const Breadcrumbs = ({ path, disabled, onGo }: BreadcrumbsProps) => {
  const { t } = useLanguage();
  return (
    <nav key={path} ref={scrollToEnd} className="breadcrumbs" aria-label={t("目录导航", "Folder navigation")}>
      {splitPathBreadcrumbs(path).map((crumb, index, { length }) => (
        <Fragment key={crumb.path}>
          {index > 0 && <ActionIcon kind="chevron-right" />}
          <button
            type="button"
            title={crumb.path}
            aria-current={index === length - 1 ? "location" : undefined}
            disabled={disabled}
            onClick={() => onGo(crumb.path)}
          >
            {crumb.name}
          </button>
        </Fragment>
      ))}
    </nav>
  );
};

/**
 * Defined outside the component to stay the same function between renders; an inline one would run
 * on each render and undo the user's scrolling. The browser limits `scrollLeft` to the furthest
 * position.
 */
const scrollToEnd = (row: HTMLElement | null): void => {
  if (row) row.scrollLeft = row.scrollWidth;
};
