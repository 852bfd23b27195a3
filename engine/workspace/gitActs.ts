/** What a person has git do in a checkout. Whether it still is what they saw is for the caller to look at first. */
import { gitQuoted } from '#core/git/options.ts'
import type { AskGit, Said } from './askGit.ts'
import { portionsOf } from './portions.ts'

/** Modules have settings of their own, which nobody has looked at. */
const alone = ['--no-recurse-submodules']

export type GitActs = ReturnType<typeof createGitActs>

export function createGitActs({ read, ask, act }: AskGit) {
  /** In as many steps as it takes. The first one that fails is the last. */
  async function each(paths: readonly string[], work: (some: string[]) => Promise<Said>): Promise<Said> {
    let said: Said = { ok: true, output: Buffer.alloc(0), truncated: false, problem: '' }
    for (const some of portionsOf(paths)) {
      said = await work(some)
      if (!said.ok) break
    }
    return said
  }

  /** Without trust no filter runs, and git would keep what such a file must never be kept as. */
  async function filtered(folder: string, paths: readonly string[]): Promise<string[]> {
    const found: string[] = []
    await each(paths, async (some) => {
      const said = await ask(folder, () => ['check-attr', '-z', 'filter', '--', ...some])
      const words = said.output.toString().split('\0')
      for (let at = 0; at + 2 < words.length; at += 3) if (words[at + 2] !== 'unspecified') found.push(words[at]!)
      return said
    })
    return found
  }

  /** Who the person is, as their settings or those of the folder have it. */
  async function identity(folder: string): Promise<string> {
    const said = await read(folder, ['config', '-z', '--get-regexp', '^user\\.(name|email)$'])
    return said.output
      .toString()
      .split('\0')
      .flatMap((entry) => {
        const [, name, value] = /^user\.(\w+)\n(.*)$/s.exec(entry) ?? []
        return name ? [`[user]\n${name} = ${gitQuoted(value!)}\n`] : []
      })
      .join('')
  }

  const settingsOf = async (folder: string, remote: string) => {
    const address = await read(folder, ['remote', 'get-url', '--push', remote])
    const url = gitQuoted(address.output.toString().trim())
    return `[remote ${gitQuoted(remote)}]\nurl = ${url}\nfetch = ${gitQuoted(`+refs/heads/*:refs/remotes/${remote}/*`)}\n`
  }

  return {
    filtered,

    async stage(folder: string, paths: readonly string[]) {
      // `add` would ask a module for its changes, by settings that an agent may have written.
      const update = ['update-index', '--add', '--remove', '--replace', '--']
      const isFolder = (path: string) => path.endsWith('/')
      const said = await each(
        paths.filter((path) => !isFolder(path)),
        (some) => act(folder, [...update, ...some]),
      )
      if (!said.ok) return said
      return each(paths.filter(isFolder), (some) => act(folder, ['--literal-pathspecs', 'add', '--', ...some]))
    },

    unstage: (folder: string, paths: readonly string[]) =>
      each(paths, (some) => act(folder, ['--literal-pathspecs', 'reset', '--quiet', '--', ...some])),

    /** Takes files back to how the index has them. */
    discard: (folder: string, paths: readonly string[]) =>
      each(paths, (some) => act(folder, ['--literal-pathspecs', 'restore', '--worktree', ...alone, '--', ...some])),

    commit: (folder: string, message: string) =>
      act(folder, ['commit', `--message=${message}`], { hooks: true, settings: () => identity(folder) }),

    /** What is staged outside of a folder. A commit would take it along. */
    async stagedElsewhere(folder: string): Promise<string[]> {
      const list = (more: string[]) =>
        ask(folder, () => ['diff', '--cached', '--name-only', '--no-renames', '-z', ...more])
      const prefix = (await read(folder, ['rev-parse', '--show-prefix'])).output.toString().replace(/\n$/, '')
      if (!prefix) return []
      const all = (await list([])).output.toString().split('\0').filter(Boolean)
      return all.filter((path) => !path.startsWith(prefix))
    },

    switchTo: (folder: string, branch: string, isNew: boolean) =>
      act(folder, ['switch', '--quiet', '--no-guess', ...alone, ...(isNew ? ['--no-track', '--create'] : []), branch]),

    /** Where a push of a branch goes, unless somebody says it. */
    async remoteFor(folder: string, branch: string, remotes: readonly string[]): Promise<string | null> {
      const shape = '--format=%(push:remotename)%00%(upstream:remotename)'
      const said = await read(folder, ['for-each-ref', shape, `refs/heads/${branch}`])
      const named = said.output.toString().split('\n')[0]!.split('\0')
      return [...named, 'origin'].find((name) => remotes.includes(name)) ?? remotes[0] ?? null
    },

    /** To the branch of the same name, and to no other. */
    async push(folder: string, { branch, remote, follow }: { branch: string; remote: string; follow: boolean }) {
      const ref = `refs/heads/${branch}`
      const settings = () => settingsOf(folder, remote)
      const said = await act(folder, ['push', ...alone, remote, `${ref}:${ref}`], {
        hooks: true,
        sends: true,
        settings,
      })
      if (!said.ok || !follow) return said
      for (const [name, value] of [
        ['remote', remote],
        ['merge', ref],
      ] as const) {
        const noted = await read(folder, ['config', `branch.${branch}.${name}`, value])
        if (!noted.ok) return noted
      }
      return said
    },
  }
}
