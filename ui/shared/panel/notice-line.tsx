import type { ReactNode } from "react";
import { ActionIcon } from "../icons/action-icon.tsx";
import "./notice-line.css";

interface NoticeLineProps {
  /** Red for what failed, amber for what wants care; plain news have none. */
  readonly tone?: "red" | "amber";
  readonly children: string;
  /** One at most. */
  readonly button?: ReactNode;
}

/** One thing to know, with its line breaks. A failure is read out at once. */
export const NoticeLine = ({ tone, children, button }: NoticeLineProps) => (
  <div className="notice-line" data-tone={tone} role={tone === "red" ? "alert" : "status"}>
    {tone && <ActionIcon kind="warning" />}
    <span>{children}</span>
    {button}
  </div>
);
