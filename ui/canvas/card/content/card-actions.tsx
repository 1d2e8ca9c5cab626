/*
 * Draws the row of buttons on a card and hands each press to the store: flag, go to parent, read
 * state, and stop or delete. Stop and delete share the last place, so a change of the card's state
 * can put one where the other was. To guard against that, each click first passes the row's
 * capture handler, which stops it before a button hears of it unless it was meant. The props are
 * plain values, so the memo skips a redraw while none of them has changed.
 */
import { type ComponentProps, memo, useState } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { useMeantPress } from "#ui/shared/gestures/use-meant-press.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { ReadStatusIcon } from "#ui/shared/icons/read-status-icon.tsx";
import { saveSettings } from "#ui/store/account/settings-actions.ts";
import type { Card, CardDelivery } from "#ui/store/app-state.ts";
import { appStore, setBanner, useAppStore } from "#ui/store/app-store.ts";
import { selectNode } from "#ui/store/canvases/open-canvas.ts";
import { markNodeRead, markNodeUnread } from "#ui/store/canvases/read-state.ts";
import { deleteSubtree } from "#ui/store/editing/card-deletion.ts";
import { cancelNode } from "#ui/store/sending/cancel-card.ts";
import { keptFromCanvas } from "../../canvas-events.ts";

interface CardActionsProps {
  readonly nodeId: string;
  readonly status: Card["status"];
  /**
   * Undefined for a card that has no delivery.
   */
  readonly delivery: CardDelivery["state"] | undefined;
  readonly manual: boolean;
  /** Null also when the parent is not on the board. */
  readonly parentId: string | null;
  readonly flagged: boolean;
  readonly unread: boolean;
}

export const CardActions = memo(({ nodeId, status, delivery, manual, parentId, flagged, unread }: CardActionsProps) => {
  const { t } = useLanguage();
  const toParent = t("跳转到父卡片", "Go to parent card");
  // A manual card has no read state even when it is done, so its button is left out rather than
  // disabled.
  const hasReadState = status === "done" && !manual;
  // A failed delivery also offers stop in place of delete, whatever the status of the card.
  const canBeStopped = status === "streaming" || delivery === "failed";
  // The key spells out which buttons stand in the row. A card that goes from streaming to done
  // changes it from "false true" to "true false", and a press aimed at stop could otherwise land
  // on delete.
  const isMeant = useMeantPress(`${hasReadState} ${canBeStopped}`);
  return (
    <div
      className="node-actions nodrag nopan"
      {...keptFromCanvas}
      onClickCapture={(click) => isMeant(click) || click.stopPropagation()}
    >
      <FlagButton nodeId={nodeId} flagged={flagged} />
      <ActionButton
        label={toParent}
        title={parentId === null ? t("没有父卡片", "No parent card") : toParent}
        disabled={parentId === null}
        onClick={() => parentId !== null && goToCard(parentId)}
      >
        <ActionIcon kind="up" />
      </ActionButton>
      {hasReadState && (
        <ActionButton
          label={unread ? t("标为已读", "Mark as read") : t("标为未读并显示在动态中", "Mark unread in Activity")}
          look={unread ? "is-unread" : ""}
          onClick={() => void (unread ? markNodeRead(nodeId) : markNodeUnread(nodeId))}
        >
          <ReadStatusIcon unread={unread} />
        </ActionButton>
      )}
      {canBeStopped ? (
        <StopButton nodeId={nodeId} />
      ) : (
        <ActionButton
          label={t("删除此方框及其所有分支", "Delete this card and all its branches")}
          disabled={delivery === "sending"}
          onClick={() => void deleteSubtree(nodeId)}
        >
          <ActionIcon kind="close" />
        </ActionButton>
      )}
    </div>
  );
});

/** On a phone a card's parent mostly lies off the screen, where selecting it would show nothing. */
const goToCard = (nodeId: string): void => {
  // Without an open canvas the card is still selected, but no request to bring it into view is
  // made, since such a request must name its canvas.
  const { currentCanvasId: canvasId } = appStore.getState();
  selectNode(nodeId);
  if (canvasId !== null) appStore.setState({ canvasFocusRequest: { canvasId, nodeId, gently: true } });
};

/**
 * The look follows the `flagged` prop alone. Nothing is switched ahead of the save, so a failed
 * one has nothing to undo.
 */
const FlagButton = ({ nodeId, flagged }: Pick<CardActionsProps, "nodeId" | "flagged">) => {
  const { t } = useLanguage();
  const [saving, setSaving] = useState(false);

  const toggle = async (): Promise<void> => {
    // `aria-disabled` does not hold back clicks, so this check is what ignores a second press
    // during a save.
    if (saving) return;
    setSaving(true);
    try {
      // Sends the entry of this card alone, with an explicit false when the flag is taken off.
      await saveSettings({ flaggedCards: { [nodeId]: !flagged } });
    } catch {
      setBanner(t("标记保存失败，请重试。", "Could not save the flag. Please retry."));
    } finally {
      // Runs after a failure too; otherwise the button would ignore all later presses.
      setSaving(false);
    }
  };

  // A button that is really disabled loses the focus, and the keys their place.
  return (
    <ActionButton
      label={flagged ? t("取消红色标记", "Remove red flag") : t("标记为红色", "Flag card red")}
      look={flagged ? "is-flagged" : ""}
      aria-pressed={flagged}
      aria-disabled={saving || undefined}
      onClick={() => void toggle()}
    >
      <ActionIcon kind="flag" />
    </ActionButton>
  );
};

const StopButton = ({ nodeId }: Pick<CardActionsProps, "nodeId">) => {
  const { t } = useLanguage();
  // The selector reduces the set to one boolean, so the stopping of another card leaves this value
  // unchanged.
  const stopping = useAppStore(({ stoppingNodeIds }) => stoppingNodeIds.has(nodeId));
  return (
    <ActionButton
      label={stopping ? t("正在停止…", "Stopping…") : t("停止生成", "Stop generating")}
      look="is-stop"
      disabled={stopping}
      aria-busy={stopping}
      onClick={() => void cancelNode(nodeId)}
    >
      <ActionIcon kind="stop" />
    </ActionButton>
  );
};

interface ActionButtonProps extends ComponentProps<"button"> {
  readonly label: string;
  readonly look?: string;
}

/**
 * The remaining props are spread last and so override the ones before them. The parent button
 * relies on this: its title can say "No parent card" while its `aria-label` keeps naming the
 * action. A `className` passed in would replace the base class, which is why extra classes come
 * through `look`.
 */
const ActionButton = ({ label, look = "", ...button }: ActionButtonProps) => (
  <button type="button" className={`node-action-button ${look}`} aria-label={label} title={label} {...button} />
);
