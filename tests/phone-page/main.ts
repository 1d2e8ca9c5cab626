/*
 * Puts Capacitor's plugins on the global `packages`, where tests reach them through
 * `page.evaluate`. The assignment at the end also tells them that the page is ready.
 */
import { SecureStorage } from "@aparajita/capacitor-secure-storage";
import { App } from "@capacitor/app";
import { Browser } from "@capacitor/browser";
import { Capacitor, registerPlugin } from "@capacitor/core";
import { LocalNotifications } from "@capacitor/local-notifications";
import { PushNotifications } from "@capacitor/push-notifications";
import { CapacitorSQLite, SQLiteConnection } from "@capacitor-community/sqlite";

const publicPackages = {
  App,
  Browser,
  Capacitor,
  LocalNotifications,
  PushNotifications,
  SecureStorage,
  registerPlugin,
  openDatabase: async (name: string) => {
    const manager = new SQLiteConnection(CapacitorSQLite);
    // Drops connections the native side and this new manager disagree on, so that a database can
    // be opened again after a reload.
    await manager.checkConnectionsConsistency();
    const connection = await manager.createConnection(name, false, "no-encryption", 1, false);
    await connection.open();
    return connection;
  },
  /** What listeners have heard, in order. */
  heard: [] as unknown[],
};

declare global {
  var packages: typeof publicPackages;
  var CapacitorWebFetch: typeof fetch;
}

globalThis.packages = publicPackages;
