/** Starts a virtual display with a window manager; it ends with this process at the latest. */
export function virtualDisplay(size?: { width?: number; height?: number }): Promise<{ name: string; end(): void }>
