/** Where a repository lies, found without git. */
import { readFile, stat } from 'node:fs/promises'
import { dirname, join, relative, resolve } from 'node:path'

/** The top of the one that a folder belongs to. Looked for here, to tell "none" from "git is missing". */
export async function repositoryOf(folder: string): Promise<string | null> {
  for (let at = folder; ; at = dirname(at)) {
    // A file leads elsewhere: there the folder is a worktree or a module.
    const git = join(at, '.git')
    const found = await stat(git).catch(() => null)
    if (found?.isFile() || (found && (await stat(join(git, 'HEAD')).catch(() => null)))) return at
    if (dirname(at) === at) return null
  }
}

/** Where git keeps what belongs to a folder: what is the folder's own, and what all worktrees share. */
export async function gitFoldersOf(folder: string): Promise<{ own: string; shared: string }> {
  const at = join((await repositoryOf(folder)) ?? folder, '.git')
  const link = await readFile(at, 'utf8').catch(() => '')
  const own = link.startsWith('gitdir: ') ? resolve(at, '..', link.slice('gitdir: '.length).trim()) : at
  const common = await readFile(join(own, 'commondir'), 'utf8').catch(() => '.')
  return { own, shared: resolve(own, common.trim()) }
}

/** The same for all folders in which a branch of one repository is checked out: what the person says of one holds there. */
export async function projectOf(folder: string): Promise<string> {
  const top = await repositoryOf(folder)
  return top === null ? folder : `${(await gitFoldersOf(folder)).shared} ${relative(top, folder)}`
}
