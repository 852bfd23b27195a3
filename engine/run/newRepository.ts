/**
 * A command can begin a repository, and then its settings and hooks are the command's own. What could start something is
 * switched off in there, so that the person may commit as they do elsewhere. Nothing of it is lost.
 */
import { chmodSync, lstatSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { read } from './ordinary.ts'

const plainSettings: Partial<Record<string, readonly string[]>> = {
  core: 'repositoryformatversion filemode bare logallrefupdates ignorecase precomposeunicode symlinks autocrlf eol'.split(
    ' ',
  ),
  extensions: ['objectformat', 'refstorage'],
  user: ['name', 'email'],
  remote: ['url', 'fetch'],
  branch: ['remote', 'merge', 'rebase'],
  submodule: ['url', 'active'],
}

export function makeHarmless(git: string) {
  const config = join(git, 'config')
  const isOwn = lstatSync(config).isFile()
  const before = isOwn ? read(config) : ''
  const after = withoutPrograms(before)
  if (after !== before || !isOwn) {
    rmSync(config, { force: true, recursive: true })
    writeFileSync(config, after, { flag: 'wx' })
  }
  for (const name of ['commondir', 'config.worktree']) rmSync(join(git, name), { force: true, recursive: true })
  const hooks = join(git, 'hooks')
  if (!lstatSync(hooks, { throwIfNoEntry: false })?.isDirectory()) {
    rmSync(hooks, { force: true })
    return mkdirSync(hooks)
  }
  for (const name of readdirSync(hooks).filter((name) => !name.endsWith('.sample'))) {
    const hook = join(hooks, name)
    // Git leaves out what can't be run, and says so.
    if (lstatSync(hook).isFile()) chmodSync(hook, 0o644)
    else rmSync(hook, { force: true, recursive: true })
  }
}

/** Lets only lines stand that are whole, and that git and we can read in one way. */
export function withoutPrograms(settings: string): string {
  let known: readonly string[] | undefined
  const isPlain = (line: string) => {
    if (!line.trim() || /^\s*[#;]/.test(line)) return true
    const [, section] = /^\[(\w+)(?: "[^"\\]*")?\]$/.exec(line.trim()) ?? []
    const [, name, value = ''] = /^\s*(\w+) *= *([^\\]*)$/.exec(line) ?? []
    if (name && !section) return known?.includes(name.toLowerCase()) && !/^\s*"?ext::/i.test(value)
    known = plainSettings[section?.toLowerCase() ?? '']
    return known !== undefined
  }
  return settings
    .split('\n')
    .map((line) => (isPlain(line) ? line : `# ${line}`))
    .join('\n')
}
