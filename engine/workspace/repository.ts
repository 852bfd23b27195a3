/** Where a repository lies, found without git, and whether git may work there. */
import * as disk from 'node:fs/promises'
import * as path from 'node:path'
import { createGitPlaces } from '#core/git/places.ts'
import { readOrdinaryText } from '#engine/run/ordinary.ts'

export const gitPlaces = createGitPlaces({ disk, path, read: readOrdinaryText })

export const { repositoryOf, gitFoldersOf } = gitPlaces

/** The same for all folders in which a branch of one repository is checked out: what the person says of one holds there. */
export async function projectOf(folder: string): Promise<string> {
  const top = await repositoryOf(folder)
  return top === null ? folder : `${(await gitFoldersOf(folder)).shared} ${path.relative(top, folder)}`
}
