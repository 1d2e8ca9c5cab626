import { ActionIcon } from "./action-icon.tsx";

export const AttachIcon = () => <ActionIcon kind="attachment" />;

export const WebIcon = () => <ActionIcon kind="globe" />;

export const SendIcon = () => <ActionIcon kind="send" />;
