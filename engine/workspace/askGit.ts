/** How git is started, by whether the person trusts the folder. Whoever wants something of git asks here. */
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
  gitOptionsWithHooks,
  gitReadOptions,
  gitSettings,
  gitWithoutFetching,
  gitWithoutSettings,
} from '#core/git/options.ts'
import type { GitPlace } from '#core/git/places.ts'
import type { Run } from '#engine/run/run.ts'
import { isInside } from '#engine/run/sandbox.ts'
import { createOwnSettings } from './ownSettings.ts'
import { gitPlaces } from './repository.ts'

export interface Said {
  ok: boolean
  output: Buffer
  truncated: boolean
  /** What it complained of, as it stands. */
  problem: string
}

export interface GitNeeds {
  run: Run
  isTrusted(folder: string): Promise<boolean>
  /** A folder for settings of our own, which no command and no tool of the agent reaches. */
  settings: string
}

export interface Deed {
  /** The person's own hooks run, if they trust the folder. */
  hooks?: boolean
  /** It talks to another computer. */
  sends?: boolean
  /** What it must know of the repository's settings where none of them count, as a file has them. */
  settings?(): Promise<string>
  /** Joins its environment. */
  environment?: Readonly<Record<string, string>>
}

const timeLimit = 30_000
/** Programs read what git says elsewhere; a hook may stumble over letters that it has no names for. */
const theirWords = { LC_ALL: '' }
/** Hooks may run all tests, and large files take their time. Ended in the middle, a switch leaves files of both branches. */
const longest = 30 * 60_000

export type AskGit = ReturnType<typeof createAskGit>

export function createAskGit({ run, isTrusted, settings }: GitNeeds) {
  const withSettings = createOwnSettings(settings)
  let heedsUs = false

  async function start(
    folder: string,
    args: readonly string[],
    { environment = {}, sandboxed = false, outputLimit = 1024 * 1024, options = gitOptions, limit = timeLimit } = {},
  ): Promise<Said> {
    const file = await run.find('git')
    if (!file) return failed('Git is not installed.')
    const ended = await run.program({
      file,
      args: [...options, ...args],
      folder,
      environment: { ...gitEnvironment, ...environment },
      timeLimit: limit,
      outputLimit,
      sandboxed,
    })
    const { how, exitCode, output, errors, truncated } = ended
    const problem = how === 'time' ? 'Git took too long.' : errors.trim()
    return { ok: how === 'limit' || exitCode === 0, output, truncated, problem }
  }

  const failed = (problem: string): Said => ({ ok: false, output: Buffer.alloc(0), truncated: false, problem })

  /** Where git works for a folder. In words for the person where it may not, or may not write though it `writes`. */
  async function placeOf(folder: string, { trusted = true, writes = true } = {}): Promise<GitPlace | string> {
    const { output, problem } = await read(folder, gitFind)
    const place = output.length ? await gitPlaces.placeOf(folder, output.toString(), trusted) : problem
    return typeof place === 'string' || !writes ? place : ((await gitPlaces.obstacleIn(place)) ?? place)
  }

  /** Asks for what starts no program, by the folder's own settings: names, commits, lists. */
  async function read(folder: string, args: readonly string[], limit?: number): Promise<Said> {
    const place = gitOnlyLooks(args) ? null : await placeOf(folder)
    if (typeof place === 'string') return failed(place)
    return start(folder, args, { environment: gitWithoutFetching, ...(limit && { limit }) })
  }

  /**
   * Whether `ask` goes by the folder's own settings. A trusted folder's filters run, but like any command of the folder:
   * where they can do no harm. If keys lie in there git couldn't see them either, and would take those files for deleted.
   */
  const heedsSettings = async (folder: string) =>
    (await isTrusted(folder)) && !run.hiddenFrom(folder).some((place) => place !== folder && isInside(place, folder))

  /** Asks git about the folder and its files. `more` are options that `status` and `diff` take without trust. */
  async function ask(folder: string, args: (more: readonly string[]) => readonly string[], outputLimit?: number) {
    if (await heedsSettings(folder)) return start(folder, args([]), { sandboxed: true, outputLimit })
    return withoutTrust(folder, (place) => {
      const environment = { ...gitWithoutFetching, ...gitWithoutSettings, ...place }
      return start(folder, args(gitReadOptions), { environment, outputLimit })
    })
  }

  /**
   * Has git do something for the person, outside the sandbox, where their keys and sign-ins are. Without trust nothing
   * runs that the folder names: no hook, no filter, no program of its settings.
   */
  async function act(
    folder: string,
    args: readonly string[],
    { hooks, sends, settings, environment }: Deed = {},
  ): Promise<Said> {
    const limits = { limit: longest, outputLimit: 256 * 1024 * 1024 }
    if (await isTrusted(folder)) {
      const place = await placeOf(folder)
      if (typeof place === 'string') return failed(place)
      const options = [...(hooks ? gitOptionsWithHooks : gitOptions), ...(await gitPlaces.optionsIn(place))]
      return start(folder, args, {
        environment: { ...gitNeverAsks, ...theirWords, ...environment },
        ...limits,
        options,
      })
    }
    const work = (place: Record<string, string>) => {
      // Only the person's own settings know how they sign in. What the folder calls a remote may be a program.
      const reach = sends
        ? { GIT_ALLOW_PROTOCOL: 'https:http:ssh:git' }
        : { ...gitWithoutFetching, ...gitWithoutSettings }
      return start(folder, args, { environment: { ...gitNeverAsks, ...reach, ...environment, ...place }, ...limits })
    }
    return withoutTrust(folder, work, (await settings?.()) ?? '')
  }

  async function withoutTrust(folder: string, work: (place: Record<string, string>) => Promise<Said>, more?: string) {
    heedsUs ||= gitHeedsUs((await read(folder, ['version'])).output.toString())
    const [place, listed] = await Promise.all([
      placeOf(folder, { trusted: false, writes: more !== undefined }),
      read(folder, gitListSettings),
    ])
    if (typeof place === 'string') return failed(place)
    if (!heedsUs) return failed('This git is too old to look into a folder that is not trusted.')
    const { own, shared, files } = place
    // What is written through a link needs a folder at its end.
    if (more !== undefined) await mkdir(join(shared, 'logs'), { recursive: true })
    const text = gitSettings(listed.output.toString()) + (more ?? '')
    return withSettings(shared, text, (common) =>
      work({ GIT_DIR: own, GIT_COMMON_DIR: common, ...(files ? { GIT_WORK_TREE: files } : {}) }),
    ).catch((error: Error) => failed(error.message))
  }

  return { read, ask, act, heedsSettings }
}
