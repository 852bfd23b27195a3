/** To which project a folder belongs: for the list of conversations, the composer and the settings alike. */
import { worktreeRepoRoot } from '#core/records/worktrees.ts'
import { pathKey } from '#renderer/foundation/page/paths.ts'
import type { LocalProject } from './records.ts'

export type Found = Pick<LocalProject, 'id' | 'name' | 'folders'>

/** A worktree lies where its repository does. */
const placeOf = (folder: string) => pathKey(worktreeRepoRoot(folder.trim()) ?? '')

function parentOf(key: string): string {
  const end = key.lastIndexOf('/')
  return end > 0 ? key.slice(0, end) : key.length > 1 && end === 0 ? '/' : ''
}

/** The innermost project around a folder counts. The scratch folder stands for no folder, and so belongs to nothing. */
export function projectFinder<Project extends Found>(projects: readonly Project[], scratchFolder?: string | null) {
  const byPlace = new Map<string, Project>()
  for (const project of projects) {
    for (const folder of project.folders) {
      if (!byPlace.has(placeOf(folder))) byPlace.set(placeOf(folder), project)
    }
  }
  const scratch = scratchFolder ? pathKey(scratchFolder) : null
  /** Many conversations work in few folders. */
  const known = new Map<string, Project | null>()

  function find(folder: string): Project | null {
    const place = placeOf(folder)
    if (!place || place === scratch) return null
    for (let at = place; at; at = parentOf(at)) {
      const project = byPlace.get(at)
      if (project) return project
    }
    return null
  }
  return (folder: string | null | undefined): Project | null => {
    if (!folder) return null
    if (!known.has(folder)) known.set(folder, find(folder))
    return known.get(folder)!
  }
}
