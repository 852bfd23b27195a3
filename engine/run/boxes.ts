/** The sandbox: whether there is one here, and what it puts around a program. */
import { join } from 'node:path'
import type { Clock } from '#core/clock.ts'
import { absoluteEntries } from './environment.ts'
import { hold } from './held.ts'
import { createOutput, outputText } from './output.ts'
import { findProgram } from './programs.ts'
import { createGitGuard, gitAtRest } from './repository.ts'
import {
  alwaysHidden,
  checkPlaces,
  goOn,
  hasOpenDisplay,
  isOfSession,
  programsOfSession,
  type Reach,
  sandboxArguments,
  sandboxEnvironment,
  shortestFirst,
  shutDisplays,
  strictlyHidden,
} from './sandbox.ts'
import { createSharedTmp } from './sharedTmp.ts'
import type { Start, Started } from './start.ts'
import { temporaryFolders } from './temporary.ts'

export type SandboxKind = 'linux-bwrap' | 'none'

export interface BoxNeeds {
  clock: Clock
  /** The Engine's own environment. */
  environment: Record<string, string | undefined>
  /** What programs get of it. */
  base: Record<string, string>
  /** Where programs are looked for. */
  path: string
  home: string
  hidden: readonly string[]
  find(name: string): Promise<string | null>
  start(what: Start): Started
}

interface Box {
  /** The program that makes the sandbox. */
  file: string
  /** What runs in there before the program, where it can. */
  first: readonly string[]
  shutsDisplays: boolean
  /** It takes what it mounts as open files too. */
  takesFiles: boolean
}

/** What is put around a program. */
type Around = Pick<Start, 'inside' | 'held' | 'environment' | 'after'>

export type Boxes = ReturnType<typeof createBoxes>

export function createBoxes({ clock, environment, base, path, home, hidden, find, start }: BoxNeeds) {
  const gitGuard = createGitGuard(home)
  const tmp = createSharedTmp(clock)
  let box: Promise<Box | null> | undefined

  /** The program that makes the sandbox, once it has shown that it works here. */
  async function findBox(): Promise<Box | null> {
    if (process.platform !== 'linux') return null
    const file = await find('bwrap')
    if (!file) return null
    const takesFiles = await canTakeFiles(file)
    // The system's own first: others are scripts that look for one, each time.
    const perl = await findProgram('perl', `/usr/bin:${path}`)
    const checks = perl ? [checkPlaces + shutDisplays, checkPlaces, null] : [null]
    for (const check of checks) {
      const first = perl && check ? [perl, '-C0', '-e', check + goOn] : []
      const box = { file, first, shutsDisplays: check === checks[0] && perl !== null, takesFiles }
      const trial = await start({
        ...fence(box, '/usr', base),
        command: ['/bin/sh', '-c', ':'],
        folder: '/',
        timeLimit: 15_000,
        output: createOutput(0),
        errors: createOutput(0),
      }).ended
      // A computer that is only slow must not lose its sandbox for the rest of the day.
      if (trial.exitCode === 0 || trial.how === 'time') return box
    }
    return null
  }

  async function canTakeFiles(file: string) {
    const output = createOutput(64 * 1024)
    const command = [file, '--help']
    const errors = createOutput(0)
    await start({ inside: [], environment: base, command, folder: '/', timeLimit: 15_000, output, errors }).ended
    return outputText(output.read()).includes('--ro-bind-fd')
  }

  const findBoxOnce = () => (box ??= findBox())

  /** What commands are kept in. "none" also where it leaves them a display, and so everything that a person can do. */
  async function sandbox(): Promise<SandboxKind> {
    const box = await findBoxOnce()
    return box && (box.shutsDisplays || !hasOpenDisplay()) ? 'linux-bwrap' : 'none'
  }

  /** What no command may see that works in a folder, and no tool that looks into files. */
  const hiddenFrom = (folder: string, isFree = false) =>
    shortestFirst([...hidden, ...temporaryFolders(), ...(isFree ? [] : alwaysHidden(folder, environment))])

  function fence(
    { file, first, takesFiles }: Box,
    folder: string,
    own: Record<string, string>,
    reach: Reach & { tmp?: string | undefined } = {},
  ): Around {
    const isFree = reach.profile === 'off'
    const isStrict = reach.profile === 'strict'
    const places = [...hiddenFrom(folder, isFree), ...(isStrict ? strictlyHidden(environment) : [])]
    const session = isFree ? { shown: [], links: [] } : programsOfSession(absoluteEntries(path), environment)
    const shown = [...(isStrict ? programFolders() : []), ...(reach.shown ?? []), ...session.shown]
    const given = sandboxArguments(folder, places, { ...reach, shown, links: session.links })
    if (isFree) return { inside: [file, ...given], environment: own }
    const held = takesFiles ? hold(given) : null
    const inside = [file, ...(held?.arguments ?? given)]
    if (first.length) inside.push(...first, ...(held?.places ?? []), '--')
    return { inside, held, environment: sandboxEnvironment(own) }
  }

  /** Where the person has installed programs for themselves, with what those need beside them. */
  const programFolders = () =>
    absoluteEntries(path)
      .flatMap((entry) => [entry, join(entry, '..', 'lib')])
      .filter((place) => !isOfSession(place, environment))

  /** For a command with a terminal: in there nobody is the first of a session, and only such a one can take it. */
  const findLeader = () => find('setsid')

  const takesTerminals = async () => (await findBoxOnce()) === null || (await findLeader()) !== null

  /** The sandbox around a program, where there is one, and an environment that fits. */
  async function around(folder: string, own: Record<string, string>, reach?: Reach, onScreen = false): Promise<Around> {
    const box = await findBoxOnce()
    if (!box) return { inside: [], environment: own }
    const leader = onScreen ? await findLeader() : null
    // What looks into a folder for the Engine is over soon, and has no need to change git.
    const git = reach ? gitGuard.enter(folder, reach) : gitAtRest(folder)
    const shared = reach?.shares === undefined ? null : tmp.enter(reach.shares)
    const { inside, held, environment } = fence(box, folder, own, { ...reach, git, tmp: shared?.folder })
    function after() {
      held?.release()
      git.leave?.()
      shared?.leave()
    }
    return { inside: leader ? [...inside, leader] : inside, held, environment, after }
  }

  return { endSharing: tmp.forget, sandbox, hiddenFrom, takesTerminals, around }
}
