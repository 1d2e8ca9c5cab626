import { type ActionIconKind, actionIconPaths } from "./action-icon-paths.ts";

interface ActionIconProps {
  readonly kind: ActionIconKind;
  /** Lets the styles give the kind its own colour, where it has one. */
  readonly colorful?: boolean;
}

/** A small drawing in the colour of the text around it. Size and stroke come from the base styles. */
export const ActionIcon = ({ kind, colorful = false }: ActionIconProps) => (
  <svg
    className="action-icon"
    viewBox="0 0 24 24"
    data-kind={kind}
    data-icon-color={colorful ? kind : undefined}
    aria-hidden="true"
    focusable="false"
  >
    <path d={actionIconPaths[kind]} />
    {kind === "branch" && branchEnds}
  </svg>
);

/** The fork ends in the three dots of the logo. */
const branchEnds = (
  <g fill="currentColor" stroke="none">
    <circle cx="3.6" cy="12" r="2.2" />
    <circle cx="18.4" cy="5" r="2.2" />
    <circle cx="18.4" cy="19" r="2.2" />
  </g>
);
