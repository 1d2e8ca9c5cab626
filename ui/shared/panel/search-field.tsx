import type { ComponentProps } from "react";
import { ActionIcon } from "../icons/action-icon.tsx";
import "./search-field.css";

/** Takes the attributes of an input; `aria-label` says what is searched. */
export const SearchField = (props: ComponentProps<"input">) => (
  <label className="search-field">
    <ActionIcon kind="search" />
    <input type="search" className="text-field" autoComplete="off" enterKeyHint="search" {...props} />
  </label>
);
