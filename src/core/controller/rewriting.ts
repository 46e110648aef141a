/*
 * Keeps a controller and answers `isReady` with false, whatever its state.
 */
import type { Controller } from "./types.ts";

export class RewriteIdentifiersStorageClass {
  constructor(readonly controller: Controller) {}

  isReady(): boolean {
    return false;
  }
}
