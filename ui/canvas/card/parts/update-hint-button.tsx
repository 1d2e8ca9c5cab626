/*
 * Offers a button for updating the app when a turn's error says the app is too old, and opens a
 * dialog from it. The dialog's content is not imported here but fetched through a loader taken
 * from context, whose default rejects. The fetch starts when the dialog's content mounts, so
 * closing and opening the dialog again calls the loader again.
 */
import { type ComponentType, createContext, useContext, useEffect, useState } from "react";
import { isUpgradeRequiredError } from "#engine/language/service-errors.ts";
import { translateError } from "#engine/language/translate-error.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import { Dialog } from "#ui/shared/dialog/dialog.tsx";
import { NoticeLine } from "#ui/shared/panel/notice-line.tsx";

interface UpdateSectionModule {
  readonly UpdateSection: ComponentType;
}

/** How to fetch the part of the settings that installs updates: it belongs to a room above this one. */
export const UpdateSectionLoader = createContext<() => Promise<UpdateSectionModule>>(() =>
  Promise.reject(new Error("No updates here")),
);

/** For a turn that failed because this version of the app is too old; nothing beside any other failure. */
export const UpdateHintButton = ({ error }: { readonly error: string }) => {
  const { t } = useLanguage();
  const [isOpen, setOpen] = useState(false);
  if (!isUpgradeRequiredError(error)) return null;
  return (
    <>
      <button
        type="button"
        className="button nodrag nopan"
        onClick={(event) => {
          // Otherwise the click would bubble on to the handlers of the elements around the button.
          event.stopPropagation();
          setOpen(true);
        }}
      >
        {t("更新", "Update")}
      </button>
      {isOpen && (
        <Dialog
          className="update-dialog"
          aria-label={t("应用更新", "App updates")}
          title={t("更新 Mossferry", "Update Mossferry")}
          onClose={() => setOpen(false)}
        >
          <div className="panel-body settings-body">
            <LazyUpdateSection />
          </div>
        </Dialog>
      )}
    </>
  );
};

const LazyUpdateSection = () => {
  const { t } = useLanguage();
  const load = useContext(UpdateSectionLoader);
  // Null while the load runs. The module is stored whole, because React would call a bare
  // component given to the setter as an updater function.
  const [loaded, setLoaded] = useState<UpdateSectionModule | { readonly failure: unknown } | null>(null);
  useEffect(() => {
    load().then(setLoaded, (failure: unknown) => setLoaded({ failure }));
  }, [load]);
  if (!loaded) return <p role="status">{t("正在加载更新…", "Loading updates…")}</p>;
  // A rejected load ends here as a red line instead of an unhandled rejection.
  if ("failure" in loaded) return <NoticeLine tone="red">{translateError(loaded.failure)}</NoticeLine>;
  return <loaded.UpdateSection />;
};
