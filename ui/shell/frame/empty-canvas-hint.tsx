import { useEffect, useState } from "react";
import { AppLogo } from "#ui/shared/icons/app-logo.tsx";

const measureWindow = () => ({ width: window.innerWidth, height: window.innerHeight });

/** The logo over the composer of a new canvas. */
export const EmptyCanvasHint = () => {
  const [{ height }, setWindow] = useState(measureWindow);

  useEffect(() => {
    // A change of the height alone is the soft keyboard, which must not move the logo.
    const follow = (): void => setWindow((known) => (known.width === window.innerWidth ? known : measureWindow()));
    window.addEventListener("resize", follow);
    return () => window.removeEventListener("resize", follow);
  }, []);

  return (
    <div className="empty-canvas-hint" style={{ paddingTop: height * 0.09 }}>
      <AppLogo />
    </div>
  );
};
