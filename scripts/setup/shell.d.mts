/** Builds what the desktop shell gives its browser into a folder. */
export function buildShell(folder: string): Promise<void>
