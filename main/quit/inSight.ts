import type { ShellWindow, Windows } from '#desktop/shell.ts'

/** Where a question that concerns the whole application is seen: a hidden window would hide it as well. */
export function windowInSight(windows: Pick<Windows, 'all' | 'focused'>): ShellWindow | null {
  const inSight = ({ visible, minimized }: ShellWindow) => visible && !minimized
  return [windows.focused, ...windows.all()].find((window) => window !== null && inSight(window)) ?? null
}
