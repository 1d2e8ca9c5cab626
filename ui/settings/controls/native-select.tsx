import type { ComponentProps } from "react";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import "./native-select.css";

/** The system's own select in the app's frame. Unlike the app's list, the system's also opens over a modal dialog. */
export const NativeSelect = (props: ComponentProps<"select">) => (
  <span className="native-select">
    <select {...props} />
    <ActionIcon kind="chevron-down" />
  </span>
);
