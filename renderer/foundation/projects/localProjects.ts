/**
 * The projects that a person has on this computer, and the folders here that belong to projects of the platform. What
 * somebody set up before they signed in becomes theirs when they do.
 */
import { createSignal, type Off } from '#core/signal.ts'
import type { PrefKey } from '#renderer/foundation/kept/keys.ts'
import { changePref, isPrefSaved, readPref, writePref } from '#renderer/foundation/kept/prefs.ts'
import { samePath } from '#renderer/foundation/page/paths.ts'
import { type Found, projectFinder } from './finder.ts'
import { type LocalProject, parseLocalProjects, parseProjectFolders, projectOf, uniqueFolders } from './records.ts'

type Person = string | null | undefined

const ownerOf = (person: Person) => person?.trim() || 'local'
export const projectsKey = (person: Person): PrefKey => `local-projects:${ownerOf(person)}`
export const foldersKey = (person: Person): PrefKey => `project-local-folders:${ownerOf(person)}`
/** How the account's projects are called, by their ids. */
export const namesKey = (person: Person): PrefKey => `account-project-names:${ownerOf(person)}`

const changed = createSignal()

/** Hears of every change that is made in this window. */
export const subscribeLocalProjects = (heard: () => void): Off => changed.on(heard)

export const holdsFolder = ({ folders }: Pick<LocalProject, 'folders'>, folder: string): boolean =>
  folders.some((own) => samePath(own, folder))

const sharesFolder = (one: LocalProject, other: LocalProject) =>
  other.folders.some((folder) => holdsFolder(one, folder))

/** A project keeps the id that it got from its first folder, also when that folder begins another one. */
function withFreeId(project: LocalProject, others: readonly LocalProject[]): LocalProject {
  let { id } = project
  for (let count = 2; others.some((other) => other.id === id); count++) id = `${project.id} ${count}`
  return { ...project, id }
}

/** The person's own, and then what was set up before they signed in. */
export function joinProjects(ownText: string | null, signedOutText: string | null): LocalProject[] {
  const own = parseLocalProjects(ownText)
  for (const project of parseLocalProjects(signedOutText)) {
    if (!own.some((one) => sharesFolder(one, project))) own.push(withFreeId(project, own))
  }
  return own
}

export function readLocalProjects(person: Person): LocalProject[] {
  const signedOut = ownerOf(person) === 'local' ? null : readPref(projectsKey(null))
  const own = joinProjects(readPref(projectsKey(person)), signedOut)
  if (signedOut === null) return own
  writePref(projectsKey(person), JSON.stringify(own))
  // Where the browser has no room for them, they stay where they are.
  if (isPrefSaved(projectsKey(person))) writePref(projectsKey(null), null)
  return own
}

/** `change` answers the very same list when there is nothing to change. */
function changeProjects(person: Person, change: (projects: LocalProject[]) => LocalProject[]): LocalProject[] {
  const before = readLocalProjects(person)
  const after = change(before)
  if (after === before) return before
  writePref(projectsKey(person), JSON.stringify(after))
  changed.tell()
  return after
}

export const addLocalProject = (folder: string, person: Person): LocalProject[] =>
  changeProjects(person, (projects) => {
    const isNew = folder.trim() && !projects.some((project) => holdsFolder(project, folder))
    return isNew ? [withFreeId(projectOf([folder.trim()]), projects), ...projects] : projects
  })

export const removeLocalProject = (id: string, person: Person): LocalProject[] =>
  changeProjects(person, (projects) => projects.filter((project) => project.id !== id))

export const renameLocalProject = (id: string, name: string, person: Person): LocalProject[] =>
  changeProjects(person, (projects) => {
    const old = projects.find((project) => project.id === id)
    const isNew = old && name.trim() && old.name !== name.trim()
    return isNew ? projects.map((one) => (one === old ? { ...one, name: name.trim() } : one)) : projects
  })

/** After it was removed, or has lost folders: it stands `at` its old place, with what no other project has taken since. */
export const restoreLocalProject = (project: LocalProject, at: number, person: Person): LocalProject[] =>
  changeProjects(person, (projects) => {
    const isSame = (one: LocalProject) => one.name === project.name || sharesFolder(one, project)
    const now = projects.find((one) => one.id === project.id && isSame(one))
    const others = projects.filter((one) => one !== now)
    const free = project.folders.filter((folder) => !others.some((other) => holdsFolder(other, folder)))
    const folders = uniqueFolders([...free, ...(now?.folders ?? [])])
    if (folders.length === 0) return projects
    return others.toSpliced(at, 0, withFreeId(projectOf(folders, now ?? project), others))
  })

// Folders of a project ---------------------------------------------------------------------------------------------------

export const readProjectFolders = (person: Person): Record<string, string[]> =>
  parseProjectFolders(readPref(foldersKey(person)))

/** Of each project the first. */
export const readProjectLocalFolders = (person: Person): Record<string, string> =>
  Object.fromEntries(Object.entries(readProjectFolders(person)).map(([id, folders]) => [id, folders[0]!]))

function linkFolders(id: string, person: Person, change: (folders: string[]) => string[]): string[] {
  let folders: string[] = []
  changePref(foldersKey(person), (text) => {
    const { [id]: before = [], ...others } = parseProjectFolders(text)
    folders = change(before)
    return JSON.stringify(folders.length > 0 ? { ...others, [id]: folders } : others)
  })
  changed.tell()
  return folders
}

/** Of a local project, or of one of the platform. One without folders is no local project any more. */
function changeFolders(id: string, person: Person, change: (folders: readonly string[]) => string[]): string[] {
  if (!readLocalProjects(person).some((project) => project.id === id)) return linkFolders(id, person, change)
  let folders: string[] = []
  changeProjects(person, (projects) =>
    projects.flatMap((project) => {
      if (project.id !== id) return [project]
      folders = change(project.folders)
      return folders.length > 0 ? [projectOf(folders, project)] : []
    }),
  )
  return folders
}

/** A local project takes it from the one that has it. */
export function addProjectFolder(id: string, folder: string, person: Person): string[] {
  const projects = readLocalProjects(person)
  if (projects.some((project) => project.id === id)) {
    for (const other of projects) {
      if (other.id !== id && holdsFolder(other, folder)) removeProjectFolder(other.id, folder, person)
    }
  }
  return changeFolders(id, person, (folders) => uniqueFolders([...folders, folder]))
}

export const removeProjectFolder = (id: string, folder: string, person: Person): string[] =>
  changeFolders(id, person, (folders) => folders.filter((own) => !samePath(own, folder)))

/** Makes it the only one; without a folder nothing is linked any more. */
export function setProjectLocalFolder(id: string, folder: string | null, person: Person): Record<string, string> {
  linkFolders(id, person, () => uniqueFolders([folder]))
  return readProjectLocalFolders(person)
}

// The project of a folder ------------------------------------------------------------------------------------------------

interface Where {
  scratchFolder?: string | null
  /** In place of what is kept. */
  projects?: readonly Found[]
  personId?: string | null
}

/** For a single folder; whoever has many keeps a `projectFinder`. */
export function projectForFolder(folder: string | null | undefined, where: Where = {}): Found | null {
  const { scratchFolder, personId } = where
  const linked = () => Object.entries(readProjectFolders(personId)).map(([id, folders]) => projectOf(folders, { id }))
  return projectFinder(where.projects ?? [...readLocalProjects(personId), ...linked()], scratchFolder)(folder)
}
