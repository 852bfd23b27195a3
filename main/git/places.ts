/** Where a repository lies, found without git, and whether git may work there. */
import * as disk from 'node:fs/promises'
import * as path from 'node:path'
import { createGitPlaces } from '#core/git/places.ts'
import { readOrdinaryText } from '#main/files/ordinary.ts'

export const gitPlaces = createGitPlaces({ disk, path, read: readOrdinaryText })
