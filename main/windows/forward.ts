import type { ShellWindow } from '#desktop/shell.ts'

/** Brings a window before the person, wherever it was. */
export async function comeForward(window: ShellWindow) {
  if (window.minimized) await window.restore()
  await window.show()
}
