/** How git is started, by whether the person trusts the folder. All that the host wants of git it asks here. */
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import {
  gitEnvironment,
  gitFind,
  gitHeedsUs,
  gitListSettings,
  gitNeverAsks,
  gitOnlyLooks,
  gitOptions,
  gitPlaceVariables,
  gitQuoted,
  gitReadOptions,
  gitSettings,
  gitWithoutFetching,
  gitWithoutSettings,
} from '#core/git/options.ts'
import type { GitPlace } from '#core/git/places.ts'
import type { ToolRun, Tools } from '#main/run/tool.ts'
import { createOwnSettings } from './ownSettings.ts'
import { gitPlaces } from './places.ts'

export interface AskGitNeeds {
  tools: Tools
  /** Whether the person trusts a folder, by what the Engine says. */
  isTrusted(folder: string): Promise<boolean>
  /** A folder for settings of our own, which no command and no tool of the agent reaches. */
  settings: string
}

/** Runs a command of git where it belongs. */
export type Git = (args: readonly string[], limitMs?: number) => Promise<ToolRun>

/** A folder with files of a branch, and git that may look into these files and change them. */
export interface Checkout {
  readonly folder: string
  git: Git
  /** Talks to another computer. */
  send: Git
  /** Follow `status`. */
  readonly statusOptions: readonly string[]
}

export type AskGit = ReturnType<typeof createAskGit>

const failed = (stderr: string): ToolRun => ({
  ...{ ok: false, stdout: '', stderr, exitCode: 1, timedOut: false, tooLong: false },
})

/** Nobody is led to another repository than that of the folder, not even by us. */
const nowhereElse = Object.fromEntries(gitPlaceVariables.map((name) => [name, undefined]))

const set = (...settings: string[]) => settings.flatMap((setting) => ['-c', setting])

/** Modules go by settings of their own. Who trusts a folder hasn't looked at those: an agent may have put one there. */
const withoutModules = set('diff.ignoreSubmodules=dirty', 'submodule.recurse=false', 'fetch.recurseSubmodules=false')

export function createAskGit({ tools, isTrusted, settings }: AskGitNeeds) {
  const withSettings = createOwnSettings(settings)
  let heedsUs = false

  /** Where git works for a folder; in words for the person where it may not. */
  async function placeOf(folder: string, isTrusted = true): Promise<GitPlace | string> {
    const { stdout, stderr } = await plain(folder, gitFind)
    return stdout ? gitPlaces.placeOf(folder, stdout, isTrusted) : stderr
  }

  /** `place` is asked for before anything is written. */
  async function start(
    folder: string,
    args: readonly string[],
    environment: Readonly<Record<string, string>>,
    limitMs?: number,
    place = () => placeOf(folder),
  ): Promise<ToolRun> {
    const found = gitOnlyLooks(args) ? null : await place()
    const obstacle = typeof found === 'string' ? found : found && (await gitPlaces.obstacleIn(found))
    if (obstacle) return failed(obstacle)
    const more = found && typeof found !== 'string' ? await gitPlaces.optionsIn(found) : []
    return tools.run('git', [...gitOptions, ...more, ...args], {
      folder,
      environment: { ...nowhereElse, ...gitEnvironment, ...gitNeverAsks, ...environment },
      ...(limitMs && { limitMs }),
    })
  }

  /** For what starts no program, whatever the repository's settings name: names, commits, lists. */
  const plain = (folder: string, args: readonly string[], limitMs?: number) =>
    start(folder, args, gitWithoutFetching, limitMs)

  /**
   * A folder can say that a module is to be compared by its own rules, and that counts for more than what we say of all. A
   * merge compares everything before it begins.
   */
  async function moduleSettings(folder: string): Promise<Record<string, string>> {
    const places = [
      ['--file', join(folder, '.gitmodules')],
      ['--blob', ':.gitmodules'],
    ]
    const asked = places.map((place) =>
      plain(folder, ['config', '-z', '--name-only', ...place, '--get-regexp', '^submodule\\..*\\.ignore$']),
    )
    const names = new Set((await Promise.all(asked)).flatMap(({ stdout }) => stdout.split('\0').filter(Boolean)))
    const settings = [...names].flatMap((name, at) => [
      [`GIT_CONFIG_KEY_${at}`, name],
      [`GIT_CONFIG_VALUE_${at}`, 'dirty'],
    ])
    return { GIT_CONFIG_COUNT: `${names.size}`, ...Object.fromEntries(settings) }
  }

  /**
   * Lets `work` have the files of a checkout. Without trust nothing runs meanwhile that the repository names. `like`: the
   * folder whose trust counts here, too. `reads`: it only looks.
   */
  async function inCheckout<T>(
    folder: string,
    work: (checkout: Checkout) => Promise<T>,
    { like = folder, reads = false } = {},
  ): Promise<T> {
    if (!(await isTrusted(like))) return withoutTrust(folder, work, reads)
    const modules = reads ? {} : await moduleSettings(folder)
    let place: ReturnType<typeof placeOf> | undefined
    const find = () => (place ??= placeOf(folder))
    const git: Git = (args, limitMs) => start(folder, [...withoutModules, ...args], modules, limitMs, find)
    return work({ folder, git, send: git, statusOptions: gitReadOptions })
  }

  async function withoutTrust<T>(folder: string, work: (checkout: Checkout) => Promise<T>, reads = false): Promise<T> {
    const refuse = (reason: string) => {
      const git: Git = async () => failed(reason)
      return work({ folder, git, send: git, statusOptions: [] })
    }
    heedsUs ||= gitHeedsUs((await plain(folder, ['version'])).stdout)
    if (!heedsUs) return refuse('This git is too old to work in a folder that is not trusted.')
    const [place, listed, more] = await Promise.all([
      placeOf(folder, false),
      plain(folder, gitListSettings),
      plain(folder, listPlain),
    ])
    if (typeof place === 'string') return refuse(place)
    const { own, shared, files } = place
    if (!files) return refuse('This repository has no files.')

    const modules = reads ? {} : await moduleSettings(folder)
    // What is written through a link needs a folder at its end.
    for (const name of reads ? [] : ['logs', 'worktrees']) {
      await mkdir(join(shared, name), { recursive: true }).catch(() => {})
    }
    const text = gitSettings(listed.stdout) + settingsOf(more.stdout)
    const find = async () => place
    return withSettings(shared, text, (common) => {
      const around = { GIT_DIR: own, GIT_COMMON_DIR: common, GIT_WORK_TREE: files }
      const run = (environment: Readonly<Record<string, string>>): Git => {
        return (args, limitMs) =>
          start(folder, [...withoutModules, ...args], { ...environment, ...modules, ...around }, limitMs, find)
      }
      return work({
        folder,
        git: run({ ...gitWithoutFetching, ...gitWithoutSettings }),
        // Only the person's own settings know how they sign in. What the folder calls a remote may be a program.
        send: run({ GIT_ALLOW_PROTOCOL: 'https:http:ssh:git' }),
        statusOptions: gitReadOptions,
      })
    })
  }

  return { plain, inCheckout, withoutTrust }
}

/** Who makes a commit, and where remotes are. */
const listPlain = ['config', '--includes', '-z', '--get-regexp', '^(user\\.(name|email)|remote\\..*\\.(url|fetch))$']

/** What `listPlain` has listed, as a file has it. */
function settingsOf(listed: string): string {
  return listed
    .split('\0')
    .filter(Boolean)
    .map((setting) => {
      const [name = '', value = ''] = setting.split(/\n(.*)/s)
      const [section, last] = [name.slice(0, name.indexOf('.')), name.slice(name.lastIndexOf('.') + 1)]
      const middle = name.slice(section.length + 1, -last.length - 1)
      return `[${section}${middle && ` ${gitQuoted(middle)}`}]\n${last} = ${gitQuoted(value)}\n`
    })
    .join('')
}
