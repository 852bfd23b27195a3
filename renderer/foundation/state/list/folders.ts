/** Folders as people read them. Paths come from any system, whichever this page runs on. */
import { worktreeRepoRoot } from '#core/records/worktrees.ts'
import type { HostState } from '#core/records/hostState.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

/** Without what could make a path look like another one. */
export const plainPath = (path: string): string =>
  path.replace(/[\0-\x1f\x7f-\x9f\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/g, '')

const withoutEnd = (path: string) => path.replace(/[\\/]+$/, '')

/** The last name of a path. */
export function pathBaseName(path: string): string {
  return path.split(/[\\/]/).findLast(Boolean) ?? path
}

/** The branch of a conversation that works in a copy of its own. */
export function worktreeBranchLabel(summary: { workspace: string | null; branch: string | null }): string | null {
  const { workspace, branch } = summary
  if (!workspace || !branch || worktreeRepoRoot(workspace) === workspace) return null
  return branch.startsWith('detached@') ? translate('review.git.detached') : branch
}

/** "temp" alone begins words too: "templates" is somebody's work. */
const temporaryName =
  /^(?:\.tmp[a-z0-9_-]{3,}|tmp[-_.]?[a-z0-9]{4,}|temp(?:[-_.]|(?=[a-z]*\d))[a-z0-9]{4,}|var-folders.*)$/i
const temporaryPlace = /(?:^|[\\/])(?:tmp|var[\\/]folders|AppData[\\/]Local[\\/]Temp)(?=[\\/]|$)/i

/** Programs put such folders down and forget them. */
export const isTemporaryFolder = (path: string): boolean =>
  temporaryName.test(pathBaseName(path)) || temporaryPlace.test(path)

/** Null for the scratch folder too: it stands in where the person has chosen none. */
export const chosenFolder = ({ workspace, scratchFolder }: Pick<HostState, 'workspace' | 'scratchFolder'>) =>
  workspace === scratchFolder ? null : workspace

/** `scratch` is the folder that stands for none. */
export function folderLabel(workspace: string | null | undefined, scratch: string | null | undefined): string {
  if (!workspace) return ''
  return workspace === scratch ? translate('workspace.no_folder') : plainPath(pathBaseName(workspace))
}

export interface FolderEntry {
  path: string
  name: string
  /** Null when the path is but a name. */
  parent: string | null
}

const homeFolder = /^(?:\/(?:Users|home)\/[^/]+|[A-Za-z]:\\Users\\[^\\]+)(?=[\\/]|$)/

/** Whole, but for the way to the person's own folder. */
export const shortPath = (path: string): string => plainPath(path).replace(homeFolder, '~')

/** A root keeps its end: without it, it would be nothing, or the drive's current folder. */
const trimmedPath = (path: string) => {
  const text = path.trim()
  return /^(?:[\\/]+|[A-Za-z]:[\\/]+)$/.test(text) ? text : withoutEnd(text)
}

/** Folders to choose from again. */
export function recentFolderEntries(
  paths: readonly string[],
  { limit = 6, scratch }: { limit?: number; scratch?: string | null } = {},
): FolderEntry[] {
  const seen = new Set(['', trimmedPath(scratch ?? '')])
  const entries: FolderEntry[] = []
  for (const path of paths) {
    const folder = trimmedPath(path)
    if (seen.has(folder)) continue
    seen.add(folder)
    entries.push({ path, ...splitPath(plainPath(folder)) })
    if (entries.length === limit) break
  }
  return entries
}

function splitPath(path: string): { name: string; parent: string | null } {
  const at = Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\'))
  const name = path.slice(at + 1)
  if (at < 0 || !name) return { name: path, parent: null }
  return { name, parent: at === 0 ? '/' : path.slice(0, at).replace(homeFolder, '~') }
}
