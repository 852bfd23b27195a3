/*
 * Checks the projects and linked folders that are kept for each person, through the real
 * preferences and `localStorage`. Most tests build a list with the exported calls and then read it
 * back, so the order of the calls decides ids and places. Reading can itself write: for a
 * signed-in person it takes over what was kept while nobody was signed in.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { readPref, writePref } from '#renderer/foundation/kept/prefs.ts'
import * as projects from './localProjects.ts'
import { parseLocalProjects } from './records.ts'

// Anything left from one test would show up in the next, as the people's names are used again.
beforeEach(() => localStorage.clear())

const names = (person: string | null) => projects.readLocalProjects(person).map(({ name }) => name)

it('reads what makes sense of what is kept', () => {
  // The first entry gets its id and name from its folder. The second loses the repeated '/a/' and
  // the 7, and gains '/b' at the end. The rest go, for a repeated id or for having no folder.
  const kept = [
    ...[{ folder: '/w/app/' }, { id: 'a', name: ' A ', folders: ['/a', '/a/', 7], folder: '/b' }],
    ...[{ id: 'a', folder: '/c' }, { folders: [' '] }, null, 'x'],
  ]
  expect(parseLocalProjects(JSON.stringify(kept))).toEqual([
    { id: 'local:/w/app/', name: 'app', folder: '/w/app/', folders: ['/w/app/'] },
    { id: 'a', name: 'A', folder: '/a', folders: ['/a', '/b'] },
  ])
  for (const text of [null, 'x', '{}']) expect(parseLocalProjects(text)).toEqual([])
})

it('has each folder in one project, which goes with its last folder', () => {
  projects.addLocalProject(' /w/app ', 'ann')
  projects.addLocalProject('/w/app/', 'ann')
  projects.addLocalProject('/w/lib', 'ann')
  // The second call adds nothing, as '/w/app/' is the same folder, and a new project goes to the
  // front.
  expect(names('ann')).toEqual(['lib', 'app'])
  expect(projects.addProjectFolder('local:/w/app', '/w/docs', 'ann')).toEqual(['/w/app', '/w/docs'])
  // The id still names the folder that has just left, so the calls below go on using it.
  expect(projects.removeProjectFolder('local:/w/app', '/w/app/', 'ann')).toEqual(['/w/docs'])
  projects.renameLocalProject('local:/w/app', ' Docs ', 'ann')
  expect(names('ann')).toEqual(['lib', 'Docs'])
  expect(projects.removeProjectFolder('local:/w/app', '/w/docs', 'ann')).toEqual([])
  expect(names('ann')).toEqual(['lib'])
})

it('keeps a project when its first folder leaves it and begins another one', () => {
  const folders = (person: string) =>
    projects.readLocalProjects(person).map(({ name, folders }) => `${name}: ${folders.join(' ')}`)
  const harbor = 'local:/w/pier'
  projects.addLocalProject('/w/pier', 'ann')
  projects.addLocalProject('/w/quay', 'ann')
  projects.renameLocalProject(harbor, 'Harbor', 'ann')
  // Each folder is in one project alone.
  projects.addProjectFolder(harbor, '/w/quay/', 'ann')
  // Harbor now has only '/w/quay/', yet keeps the id made from '/w/pier'.
  projects.removeProjectFolder(harbor, '/w/pier', 'ann')
  const [before] = projects.readLocalProjects('ann')
  // That id is in use, so the new project gets it with ' 2' at the end.
  projects.addLocalProject('/w/pier', 'ann')
  expect(folders('ann')).toEqual(['pier: /w/pier', 'Harbor: /w/quay/'])
  projects.removeLocalProject(harbor, 'ann')
  projects.removeLocalProject(`${harbor} 2`, 'ann')
  // With both gone, this project gets the plain id that Harbor had.
  projects.addLocalProject('/w/pier', 'ann')
  // The same id is not enough to be the same project: name and folders differ, so Harbor comes
  // back beside it under a numbered id.
  projects.restoreLocalProject(before!, 1, 'ann')
  expect(folders('ann')).toEqual(['pier: /w/pier', 'Harbor: /w/quay/'])
  // What was set up before somebody signed in comes beside it as well.
  writePref('local-projects:bob', JSON.stringify([{ id: harbor, name: 'Harbor', folders: ['/w/quay'] }]))
  projects.addLocalProject('/w/pier', null)
  expect(folders('bob')).toEqual(['Harbor: /w/quay', 'pier: /w/pier'])
})

it('brings a project back to its place, without what another one has taken meanwhile', () => {
  // Each goes to the front, so the list reads a, b, c and '/w/b' stands at 1.
  for (const folder of ['/w/c', '/w/b', '/w/a']) projects.addLocalProject(folder, 'ann')
  projects.addProjectFolder('local:/w/b', '/w/docs', 'ann')
  projects.renameLocalProject('local:/w/b', 'Bay', 'ann')
  const [, before] = projects.readLocalProjects('ann')
  projects.removeLocalProject('local:/w/b', 'ann')
  projects.addLocalProject('/w/docs/', 'ann')
  // '/w/docs' has a project of its own by now, so Bay returns with '/w/b' alone.
  projects.restoreLocalProject(before!, 1, 'ann')
  expect(names('ann')).toEqual(['docs', 'Bay', 'a', 'c'])
  expect(projects.readLocalProjects('ann')[1]!.folders).toEqual(['/w/b'])
})

it('gives what was set up before to whoever signs in first', () => {
  for (const folder of ['/w/app', '/w/lib']) projects.addLocalProject(folder, null)
  projects.renameLocalProject('local:/w/app', 'Mine', null)
  writePref('local-projects:ann', JSON.stringify([{ id: 'x', name: 'Own', folder: '/w/app/' }]))
  // Ann's own project holds '/w/app/' already, so 'Mine' is dropped and only 'lib' joins.
  expect(names('ann')).toEqual(['Own', 'lib'])
  // Ann's reading has emptied the signed-out list, so nothing is left for Bob.
  expect([names(null), names('bob')]).toEqual([[], []])
})

it('leaves what was set up before where it is while there is no room for it', () => {
  projects.addLocalProject('/w/app', null)
  const before = { ...localStorage }
  const full = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('Full', 'QuotaExceededError')
  })
  // The joined list is shown although it could not be saved; the old entry may be cleared only
  // after a save that worked.
  const shown = names('cleo')
  full.mockRestore()
  expect([shown, { ...localStorage }]).toEqual([['app'], before])
})

it('links folders to projects of the platform, and tells whoever listens', () => {
  let told = 0
  const off = projects.subscribeLocalProjects(() => told++)
  // 'p1' is the id of no local project, so the folder is linked to it instead.
  projects.addProjectFolder('p1', '/w/app', 'ann')
  projects.addProjectFolder('p1', '/w/docs', 'ann')
  expect(projects.readProjectFolders('ann')).toEqual({ p1: ['/w/app', '/w/docs'] })
  expect(projects.setProjectLocalFolder('p1', '/w/new', 'ann')).toEqual({ p1: '/w/new' })
  expect(projects.setProjectLocalFolder('p1', null, 'ann')).toEqual({})
  off()
  // Two additions and two settings make four calls; reading tells nobody. A project without
  // folders leaves no entry behind.
  expect([told, readPref('project-local-folders:ann')]).toEqual([4, '{}'])
})

// A worktree counts as its repository, and the innermost project wins. Whole path segments are
// compared, so '/w/apple' is not inside '/w/app'.
it.each([
  ['/w/app/', 'app'],
  ['/w/app/.ridavuz/worktrees/fix', 'app'],
  ['/w/linked', 'linked'],
  ['/w/app/src', 'app'],
  ['/w/app/src/inner/a', 'inner'],
  ['/w/app/src/inner/.ridavuz/worktrees/fix/b', 'inner'],
  ['/w/apple', null],
  ['C:\\Code\\Pier\\src', 'pier'],
  ['/scratch', null],
  [' ', null],
])('finds for %j the project %s', (folder, name) => {
  // The scratch folder is made a project here on purpose, to show that it is passed over even so.
  for (const own of ['/scratch', '/w/app', '/w/app/src/inner', 'c:/code/pier/']) projects.addLocalProject(own, 'ann')
  projects.addProjectFolder('p1', '/w/linked', 'ann')
  const found = projects.projectForFolder(folder, { scratchFolder: '/scratch/', personId: 'ann' })
  expect(found?.name ?? null).toBe(name)
  // An empty list that is handed in replaces what is kept, and is not filled up from it.
  expect(projects.projectForFolder(folder, { projects: [], personId: 'ann' })).toBeNull()
})
