/** How local projects are kept: text of another time, or of another program, is read as far as it makes sense. */
import { isRecord, parseJson } from '#core/records/open.ts'
import { pathKey } from '#renderer/foundation/page/paths.ts'
import { pathBaseName } from '#renderer/foundation/state/list/folders.ts'

/** Folders of this computer that belong together. */
export interface LocalProject {
  id: string
  name: string
  /** The first of its folders. */
  folder: string
  folders: readonly string[]
}

/** Each once, as it was written first. */
export function uniqueFolders(list: readonly unknown[]): string[] {
  const folders = new Map<string, string>()
  for (const entry of list) {
    const folder = typeof entry === 'string' ? entry.trim() : ''
    if (folder && !folders.has(pathKey(folder))) folders.set(pathKey(folder), folder)
  }
  return [...folders.values()]
}

const trimmed = (value: unknown) => (typeof value === 'string' ? value.trim() : '')

export const projectOf = (folders: readonly string[], { id, name }: { id?: unknown; name?: unknown } = {}) => {
  const folder = folders[0]!
  return { id: trimmed(id) || `local:${folder}`, name: trimmed(name) || pathBaseName(folder), folder, folders }
}

export function parseLocalProjects(text: string | null): LocalProject[] {
  const stored = parseJson(text)
  const projects = new Map<string, LocalProject>()
  for (const entry of Array.isArray(stored) ? stored : []) {
    if (!isRecord(entry)) continue
    const folders = uniqueFolders([...(Array.isArray(entry.folders) ? entry.folders : []), entry.folder])
    if (folders.length === 0) continue
    const project = projectOf(folders, entry)
    if (!projects.has(project.id)) projects.set(project.id, project)
  }
  return [...projects.values()]
}

/** The folders by the project of the platform that they are linked to. */
export function parseProjectFolders(text: string | null): Record<string, string[]> {
  const stored = parseJson(text)
  const entries = Object.entries(isRecord(stored) ? stored : {}).map(([id, value]): [string, string[]] => [
    id,
    uniqueFolders(Array.isArray(value) ? value : [value]),
  ])
  return Object.fromEntries(entries.filter(([, folders]) => folders.length > 0))
}
