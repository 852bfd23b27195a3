/**
 * Types the bundling from `build.mjs`; its promise carries no value.
 */
export function buildDrawn(folder: string): Promise<void>
