/*
 * Puts the workspace together and passes state between parts that do not know each other.
 * usePanels comes first, because the follow requests, the guide session and the back button all
 * work on its result. The list lock is held here since usePanels reads it while the guide, which
 * needs the panels, changes it. While guided is true, the sidebar, composer, detail panel and
 * dialogs are told so, and the guide itself is drawn over them.
 */
import { memo, useState } from "react";
import { CanvasBoard } from "#ui/canvas/board/canvas-board.tsx";
import { UndoButton } from "#ui/canvas/board/undo-button.tsx";
import { CardDetailErrorBoundary } from "#ui/canvas/detail/detail-error-boundary.tsx";
import { Composer } from "#ui/composer/composer.tsx";
import { passFocusOn } from "#ui/shared/layout/move-focus.ts";
import { isOnboardingVisible } from "#ui/shared/onboarding-storage.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { lateCode, OnDemand, useFetchAhead } from "#ui/store/on-demand.tsx";
import { ActivityCenter } from "../activity/activity-center.tsx";
import { Sidebar } from "../canvas-list/sidebar.tsx";
import { useRemoteActivity } from "../cards/use-remote-activity.ts";
import { AppDialog } from "../dialog/app-dialog.tsx";
import { FileDrop } from "../file-drop/file-drop.tsx";
import { DetailPanel, detailPanelCode } from "../panels/detail-panel.tsx";
import { EdgeControls, SidebarToggle } from "../panels/panel-controls.tsx";
import { useFollowRequest } from "../panels/use-follow-request.ts";
import { usePanels } from "../panels/use-panels.ts";
import { ClarificationQuestions } from "../questions/clarification-questions.tsx";
import { CanvasSearch } from "../search/canvas-search.tsx";
import { AnswerStatus } from "./answer-status.tsx";
import { EmptyCanvasHint } from "./empty-canvas-hint.tsx";
import { LazySettingsPanel } from "./lazy-settings-panel.tsx";
import { StatusStack } from "./status-stack.tsx";
import { useGuideSession } from "./use-guide-session.ts";
import { usePlatformBack } from "./use-platform-back.ts";
import "./workspace-frame.css";

// The frame renders whenever a panel moves. These do not follow it, as long as its callbacks keep their identity.
const MemoCanvasView = memo(CanvasBoard);
const MemoComposer = memo(Composer);
/**
 * An arrow function written straight into this component's props would be new at each render of
 * the frame and undo the memo. Pass callbacks that keep their identity, such as detail.close or a
 * state setter.
 */
const MemoDetailPanel = memo(DetailPanel);

/**
 * The guide sits behind a dynamic import and is rendered only while guided is true, so its code
 * need not be part of the first load.
 */
const guideCode = lateCode(() => import("../guide/onboarding-guide.tsx"));

/** The loaded workspace: the canvas between its two panels, and what lies over them. */
export const WorkspaceFrame = () => {
  const canvasId = useAppStore((state) => state.currentCanvasId);
  // Read here for ActivityCenter: an open detail panel does not count as visible while the
  // settings lie over it.
  const settingsOpen = useAppStore((state) => state.settingsOpen);
  // Starts from the same function as guided in useGuideSession, so a newcomer's first render is
  // both guided and locked.
  const [listLocked, setListLocked] = useState(isOnboardingVisible);
  const panels = usePanels(listLocked);
  const { layout, detail } = panels;
  // Links the composer to the detail panel. The composer reports a sent message to
  // follow.messageSent, and the panel receives follow.request and answers with follow.handled.
  const follow = useFollowRequest(detail, panels.showCard);
  // State and not a ref: when the detail panel reports its host element, the frame has to render
  // again to hand that element to the composer.
  const [composerHost, setComposerHost] = useState<HTMLElement | null>(null);
  const guide = useGuideSession(panels, setListLocked);
  const { guided } = guide;
  // With these panels a press closes the settings first, then an open drawer, then the details in
  // a drawer layout.
  usePlatformBack(panels);
  useRemoteActivity();
  useFetchAhead(detailPanelCode);

  // The keys decide what starts afresh. The sidebar is mounted anew when the layout changes
  // between drawer and inline, the board and the detail panel when canvasId changes. The composer
  // has no key and keeps its position beside either the board or the empty hint, so it stays
  // mounted when the first canvas appears. Should the guide's code fail to load, guide.end runs,
  // which also lifts the list lock that would otherwise remain.
  return (
    <div className={`app-shell ${layoutClass(layout)}`.trim()} data-ipad={layout.iPad || undefined}>
      <StatusStack />
      <AnswerStatus />
      <div className="workspace" data-behind-dialogs="">
        <EdgeControls {...panels} />
        <Sidebar
          key={layout.drawer ? "drawer" : "inline"}
          drawer={layout.drawer}
          mobileOpen={layout.drawerOpen}
          inlineHidden={!layout.drawer && !layout.listVisible}
          resizable={!layout.mobile}
          onClose={panels.closeDrawer}
          onSwipeClose={layout.handheld ? panels.hideList : undefined}
          onOpenCard={follow.openOtherCard}
          guided={guided}
          readyEntry={guide.readyEntry}
        />
        <main className="canvas-main" data-focus-home="">
          <div className={canvasId ? "canvas-layer" : "canvas-layer composer-outer-area"}>
            {canvasId ? (
              <MemoCanvasView key={canvasId} onOpenMobileDetail={detail.open} onNodeSelected={panels.showCard} />
            ) : (
              <>
                <EmptyCanvasHint />
                <div ref={passFocusOn} className="empty-canvas-undo">
                  <UndoButton />
                </div>
              </>
            )}
            <MemoComposer
              chatOnly={guided}
              detailHost={composerHost}
              detailOpen={layout.detailVisible}
              onMessageSent={follow.messageSent}
              onVoiceCardCreated={detail.open}
              onInputFocus={panels.makeRoom}
            />
          </div>
          {!layout.drawer && <SidebarToggle {...panels} />}
        </main>
        {layout.detailVisible && (
          <CardDetailErrorBoundary canvasId={canvasId} onClose={detail.close}>
            <MemoDetailPanel
              key={canvasId}
              guideActive={guided}
              composerHostRef={setComposerHost}
              followSentNode={follow.request}
              onFollowSentNodeHandled={follow.handled}
              onClose={detail.close}
            />
          </CardDetailErrorBoundary>
        )}
      </div>
      <LazySettingsPanel onOpenOnboarding={guide.replay} />
      {guided && (
        <OnDemand code={guideCode} onFailure={guide.end}>
          {({ OnboardingGuide }) => <OnboardingGuide {...guide.guideProps} />}
        </OnDemand>
      )}
      <FileDrop />
      <AppDialog />
      <ClarificationQuestions guided={guided} />
      <CanvasSearch guided={guided} guideTotal={guide.total} onOpenCard={follow.openOtherCard} />
      <ActivityCenter
        guided={guided}
        guideTotal={guide.total}
        activityEntryReady={guide.readyEntry === "activity"}
        // The settings cover them: what ends there has not been seen.
        detailVisible={layout.detailVisible && !settingsOpen}
        onOpenCard={follow.openOtherCard}
      />
    </div>
  );
};

/**
 * Mobile is asked first, so a layout that is both mobile and drawer gets "mobile-layout". With
 * neither, the result is empty and the trim in WorkspaceFrame turns "app-shell " into "app-shell".
 */
const layoutClass = ({ mobile, drawer }: { readonly mobile: boolean; readonly drawer: boolean }): string => {
  if (mobile) return "mobile-layout";
  return drawer ? "canvas-list-drawer-layout" : "";
};
