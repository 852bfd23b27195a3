/** The programs in which a folder can be opened, in the order of the menu. */
import type { OpenInTarget } from '#core/records/application.ts'

export interface KnownProgram extends Pick<OpenInTarget, 'id' | 'kind'> {
  label: string
  /** Applications of macOS. */
  bundles?: readonly string[]
  /** What it is called on the search path of macOS and Linux. */
  names?: readonly string[]
  windowsNames?: readonly string[]
  /** Where it lies on Windows when this person alone has it: below the folder for their programs' data. */
  windowsPlaces?: readonly string[]
}

export const openInTargets: readonly KnownProgram[] = [
  {
    ...{ id: 'cursor', label: 'Cursor', kind: 'editor' },
    ...{ bundles: ['Cursor.app'], names: ['cursor'], windowsNames: ['Cursor.exe', 'cursor.exe'] },
    windowsPlaces: ['Programs/cursor/Cursor.exe'],
  },
  {
    ...{ id: 'vscode', label: 'VS Code', kind: 'editor' },
    bundles: ['Visual Studio Code.app', 'Visual Studio Code - Insiders.app'],
    ...{ names: ['code', 'code-insiders'], windowsNames: ['Code.exe', 'code.exe'] },
    windowsPlaces: ['Programs/Microsoft VS Code/Code.exe', 'Programs/Microsoft VS Code Insiders/Code - Insiders.exe'],
  },
  {
    ...{ id: 'zed', label: 'Zed', kind: 'editor' },
    ...{ bundles: ['Zed.app'], names: ['zed', 'zeditor'], windowsNames: ['Zed.exe', 'zed.exe'] },
    windowsPlaces: ['Programs/Zed/Zed.exe'],
  },
  {
    ...{ id: 'antigravity', label: 'Antigravity', kind: 'editor' },
    ...{ bundles: ['Antigravity.app'], names: ['antigravity', 'agy'] },
    windowsNames: ['Antigravity.exe', 'antigravity.exe'],
    windowsPlaces: ['Programs/Antigravity/Antigravity.exe'],
  },
  {
    ...{ id: 'sublime', label: 'Sublime Text', kind: 'editor' },
    ...{ bundles: ['Sublime Text.app'], names: ['subl'], windowsNames: ['sublime_text.exe', 'subl.exe'] },
  },
  { id: 'ghostty', label: 'Ghostty', kind: 'terminal', bundles: ['Ghostty.app'], names: ['ghostty'] },
  { id: 'iterm', label: 'iTerm', kind: 'terminal', bundles: ['iTerm.app'] },
  {
    ...{ id: 'terminal', label: 'Terminal', kind: 'terminal' },
    ...{ bundles: ['Terminal.app'], windowsNames: ['wt.exe'] },
    names: ['x-terminal-emulator', 'gnome-terminal', 'konsole', 'kitty', 'alacritty', 'wezterm'],
  },
  { id: 'file_manager', label: 'Files', kind: 'files' },
]

const fileManagers: Partial<Record<NodeJS.Platform, string>> = { darwin: 'Finder', win32: 'Explorer' }

export const labelOf = ({ id, label }: KnownProgram, system: NodeJS.Platform) =>
  id === 'file_manager' ? (fileManagers[system] ?? label) : label
