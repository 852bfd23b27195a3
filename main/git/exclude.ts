import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { managedPlaceIgnored } from '#core/git/worktrees.ts'

/** Keeps our worktrees out of what git says of the repository's first folder. `common` is git's own folder. */
export async function hideManagedPlace(common: string) {
  const file = join(common, 'info', 'exclude')
  const text = await readFile(file, 'utf8').catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return ''
    throw error
  })
  if (text.split('\n').some((line) => line.trim() === managedPlaceIgnored)) return
  await mkdir(dirname(file), { recursive: true })
  const before = text && !text.endsWith('\n') ? `${text}\n` : text
  await writeFile(file, `${before}${managedPlaceIgnored}\n`)
}
