/*
 * Checks panelLayout against a table of screens and flags. Each row gives only the flags that
 * differ from atRest and only the layout fields it is about. The screens are spread from one
 * another, so a change to browser or tablet reaches those built on it.
 */
import { expect, test } from "vitest";
import { type PanelFlags, type PanelLayout, panelLayout, type Screen } from "./panel-layout.ts";

const browser: Screen = { platform: "mobile", iPad: false, mobile: false, medium: false };
const tablet: Screen = { ...browser, platform: "android" };
const smallTablet: Screen = { ...tablet, medium: true };
const phone: Screen = { ...tablet, mobile: true };
const iPad: Screen = { ...browser, platform: "ios", iPad: true };

const atRest: PanelFlags = {
  drawerOpen: false,
  sidebarHidden: false,
  detailVisible: false,
  settingsOpen: false,
  listLocked: false,
};

// Some rows differ by a single flag: a tablet with sidebarHidden expects edgeSwipe "show-list",
// and the same with listLocked or settingsOpen added expects null.
test.each<[string, Screen, Partial<PanelFlags>, Partial<PanelLayout>]>([
  ["a phone", phone, { detailVisible: true }, { drawer: true, edgeSwipe: "show-list", sidebarSwipe: false }],
  ["an open drawer", phone, { drawerOpen: true, sidebarHidden: true }, { listVisible: true, edgeSwipe: null }],
  ["a drawer left open on a phone", browser, { drawerOpen: true }, { drawerOpen: false, listVisible: true }],
  ["a browser", browser, { sidebarHidden: true }, { listVisible: false, edgeSwipe: null, sidebarSwipe: false }],
  ["a medium browser", { ...browser, medium: true }, { detailVisible: true }, { drawer: false, listVisible: true }],
  ["a tablet with its list", tablet, { detailVisible: true }, { edgeSwipe: null, sidebarSwipe: true }],
  ["a tablet without it", tablet, { sidebarHidden: true }, { drawer: false, edgeSwipe: "show-list" }],
  ["a small tablet", smallTablet, { detailVisible: true }, { listVisible: false, edgeSwipe: "close-detail" }],
  ["an iPad", iPad, { detailVisible: true }, { listVisible: true, edgeSwipe: "close-detail" }],
  ["an upright iPad", { ...iPad, mobile: true }, { detailVisible: true }, { edgeSwipe: "close-detail" }],
  ["a guided phone", phone, { listLocked: true }, { edgeSwipe: null }],
  ["a guided tablet", tablet, { listLocked: true, sidebarHidden: true }, { edgeSwipe: null, sidebarSwipe: false }],
  ["the settings", tablet, { sidebarHidden: true, settingsOpen: true }, { edgeSwipe: null, sidebarSwipe: false }],
])("the panels of %s", (_, screen, flags, expected) => {
  // toMatchObject passes over layout fields that a row does not name, but a null that is named
  // must match, so edgeSwipe: null is a real demand.
  expect(panelLayout(screen, { ...atRest, ...flags })).toMatchObject(expected);
});
