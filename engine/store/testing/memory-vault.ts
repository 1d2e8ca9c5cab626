import { newId } from "#engine/shared/identifiers.ts";
import type { KeyVault, KeyVersion, ProviderKey } from "../keys/key-vault.ts";

/** A key vault in memory that can be told to fail. Versions stand under "<provider> <reference>". */
export class MemoryVault implements KeyVault {
  readonly versions = new Map<string, ProviderKey>();
  readonly legacy = new Map<string, string>();
  readable = true;
  writable = true;

  async read(providerId: string, secretRef: string): Promise<ProviderKey | undefined> {
    if (!this.readable) throw new Error("The vault is locked");
    return this.versions.get(`${providerId} ${secretRef}`);
  }

  async list(): Promise<readonly KeyVersion[]> {
    return Array.from(this.versions.keys(), (name) => {
      const [providerId = "", secretRef = ""] = name.split(" ");
      return { providerId, secretRef };
    });
  }

  async readLegacy(providerId: string): Promise<string | undefined> {
    if (!this.readable) throw new Error("The vault is locked");
    return this.legacy.get(providerId);
  }

  async create(providerId: string, key: ProviderKey): Promise<string> {
    if (!this.writable) throw new Error("The vault is full");
    const secretRef = newId();
    this.versions.set(`${providerId} ${secretRef}`, key);
    return secretRef;
  }

  async deleteVersion(providerId: string, secretRef: string | null): Promise<void> {
    this.versions.delete(`${providerId} ${secretRef}`);
  }

  async deleteLegacy(providerId: string): Promise<void> {
    this.legacy.delete(providerId);
  }

  async deleteAll(providerId: string): Promise<void> {
    this.legacy.delete(providerId);
    for (const name of this.versions.keys()) if (name.startsWith(`${providerId} `)) this.versions.delete(name);
  }
}
