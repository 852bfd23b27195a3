/**
 * Sets cloud computers up: fetches the repositories of their environment and runs its script, once, before their Engine
 * begins. A test does the same in a home that goes afterwards.
 */
import { existsSync, mkdirSync, renameSync, writeFileSync } from 'node:fs'
import { basename, join, relative } from 'node:path'
import type { Clock } from '#core/clock.ts'
import { gitKey } from '#core/git/key.ts'
import { gitEnvironment, gitNeverAsks, gitOptions, gitQuoted } from '#core/git/options.ts'
import { CHECKOUTS_FOLDER, checkoutPath } from '#core/records/environments.ts'
import type { People } from '#platform/account/people.ts'
import type { GitHttp } from '#platform/codeHost/gitHttp.ts'
import type { Repositories } from '#platform/codeHost/repositories.ts'
import type { Computer, Furnished } from '#platform/computers/computers.ts'
import type { RunTask } from '#platform/computers/sandbox.ts'
import type { Environment, Environments } from '#platform/environments/environments.ts'
import type { Setup } from '#platform/environments/form.ts'
import type { Store } from '#platform/store/store.ts'
import type { Waste } from '#platform/store/waste.ts'
import type { Copies } from './copies.ts'
import { createLog, type Line } from './log.ts'
import type { Runs, SetupRun } from './runs.ts'

export interface SetupsNeeds {
  store: Store
  people: People
  clock: Clock
  environments: Environments
  repositories: Repositories
  gitHttp: GitHttp
  runs: Runs
  copies: Copies
  waste: Waste
  /** Null where no computer can be made. */
  run: RunTask | null
  folder: string | null
  log(line: string): void
}

export type Setups = ReturnType<typeof createSetups>

/**
 * Holds for fetching and script together, and also for the key that is lent for fetching.
 */
const longestMs = 30 * 60_000
/**
 * Serves as the reason of the abort and as the text that people read; `whyEnded` knows a timeout
 * by it. An abort for any other reason is told as `cutOff`.
 */
const tooLong = 'It took longer than half an hour.'
const cutOff = 'It was cut off.'
const whyEnded = ({ reason }: AbortSignal) => (reason === tooLong ? tooLong : cutOff)

/**
 * Runs before the script, in the same shell: it stops at the first failure, and says in which line that was. As the shell
 * ends it counts the end itself as one more command, unless it ends within a function.
 */
const guard = `
unset BASH_ENV
set -e
trap 'setup_before=$setup_now setup_now=$LINENO' DEBUG
setup_ended() {
  local code=$?
  [ $code = 0 ] || { [ \${#FUNCNAME[@]} -gt 2 ] && echo $setup_now || echo $setup_before; } >&4
}
trap setup_ended EXIT
`
/** A script that isn't whole doesn't begin. */
const runScript = 'cd -- "$1" && bash -n "$0" && BASH_ENV=/setup/guard exec bash "$0"'

export function createSetups(needs: SetupsNeeds) {
  const { store, people, clock, environments, repositories, gitHttp, runs, copies, waste, folder } = needs
  const { run: runTask, log: complain } = needs
  // By its controller each set-up can be stopped, by its environment it is found when that is
  // deleted, and `done` lets `close` wait for it.
  const underWay = new Map<AbortController, { environment: string; done: Promise<boolean> }>()
  // Environments with a test under way. An entry stays until the home of the test has been kept or
  // discarded, which is later than the end of its run.
  const tested = new Set<string>()
  const trials = folder && join(folder, 'setups')
  const now = () => new Date(clock.now()).toISOString()

  // Homes of tests that an earlier process didn't finish; no test can be using them yet.
  if (trials) waste.discard(trials)
  // Nothing works on these any more. Left as `running` they would never end for those who read
  // them.
  for (const run of runs.left()) runs.change(run, { state: 'failed', reason: cutOff, finishedAt: now() })

  const told = (error: unknown) => complain(`A set-up: ${error instanceof Error ? error.stack : error}`)

  function keepLines(run: SetupRun, lines: readonly Line[]) {
    try {
      runs.keep(run, lines)
    } catch (error) {
      // Whatever becomes of its log, the work goes on.
      told(error)
    }
  }

  // One repository: the script starts inside its checkout. None or several: in the folder that
  // holds all checkouts.
  const projectOf = (names: readonly string[]) =>
    names.length === 1 ? checkoutPath(names[0]!, names) : CHECKOUTS_FOLDER

  interface Job {
    run: SetupRun
    environment: Environment
    setup: Setup
    home: string
    signal: AbortSignal
  }

  /** Answers what went wrong; null when all went well. */
  async function fill({ run, environment, setup, home, signal }: Job): Promise<Partial<SetupRun> | null> {
    // All values go to the script, but only those marked as secret are hidden in the log; hiding
    // the others too would make ordinary words unreadable.
    const values = environments.valuesOf(environment)
    const log = createLog(
      (lines) => keepLines(run, lines),
      values.filter(({ secret }) => secret).map(({ value }) => value),
    )
    const onOutput = log.write
    // An aborted command fails as well, so the reason of the abort goes before `what`: after half
    // an hour the run says that it took too long, not that a repository couldn't be fetched. The
    // reason is written to the log as its last line.
    const fail = (what: string, more: Partial<SetupRun> = {}) => {
      const reason = signal.aborted ? whyEnded(signal) : what
      log.end(reason)
      return { reason, ...more }
    }
    if (!runTask) return fail('There is no sandbox for it.')
    const owner = people.find(environment.owner)!
    // Seen from outside the sandbox: `/home/user/project` inside it is `project` in this home.
    mkdirSync(join(home, basename(CHECKOUTS_FOLDER)), { recursive: true, mode: 0o700 })
    // Commits made on the computer carry the name of the owner. The name and address are quoted,
    // because they may contain characters that mean something in this file.
    const identity = `[user]\n\tname = ${gitQuoted(owner.name)}\n\temail = ${gitQuoted(owner.email)}\n`
    writeFileSync(join(home, '.gitconfig'), identity)

    const names = setup.repositories.map(({ repo }) => repo)
    // An empty text stands for a repository that isn't found, so that the positions still fit
    // those of `setup.repositories`.
    const known = names.map((name) => repositories.find(name, owner) ?? '')
    // Lent for fetching and given back in `finally`, also after an early `return`. By the time the
    // script starts it has ended, and the script isn't given its key.
    const pass = gitHttp.lend(owner, known, longestMs)
    try {
      for (const [at, { repo, branch }] of setup.repositories.entries()) {
        if (!known[at]) return fail(`There is no repository ${repo} that you can reach.`)
        log.say(`Fetching ${repo}${branch ? ` (${branch})` : ''}`)
        const address = gitHttp.addressOf(known[at])
        const options = branch ? ['--branch', branch] : []
        // After `--` nothing is read as an option. The path is the one inside the sandbox, and it
        // depends on all names, as two repositories may share their last one.
        const words = ['git', ...gitOptions, 'clone', '--quiet', ...options, '--', address, checkoutPath(repo, names)]
        const variables = { ...gitEnvironment, ...gitNeverAsks, ...gitKey(address, pass.key) }
        const exitCode = await runTask({ home, words, variables, onOutput, signal })
        if (exitCode !== 0) return fail(`${repo} could not be fetched.`, { exitCode })
      }
    } finally {
      pass.end()
    }
    // Repositories alone are a full set-up. Such a run succeeds in the phase `repositories`.
    if (!setup.script.trim()) {
      log.end()
      return null
    }
    runs.change(run, { phase: 'setup_script' })
    log.say('Running the setup script')
    let line = ''
    // Script and guard lie in the sandbox as files. The outer bash gets the script as `$0` and the
    // folder as `$1`, checks the syntax with `bash -n`, and only then loads the guard through
    // `BASH_ENV`. Replacing `\r\n` leaves the count of lines as it was, so the reported number
    // fits what the person wrote.
    const exitCode = await runTask({
      ...{ home, onOutput, signal, words: ['bash', '-c', runScript, '/setup/script', projectOf(names)] },
      texts: { '/setup/script': setup.script.replaceAll('\r\n', '\n'), '/setup/guard': guard },
      variables: Object.fromEntries(values.map(({ name, value }) => [name, value])),
      // What the guard says about the failed line comes here, apart from the output, and so
      // doesn't show up in the log.
      onNote: (text) => (line += text),
    })
    if (exitCode !== 0) {
      const where = /^[1-9]\d*$/.test(line.trim()) ? ` in line ${line.trim()}` : ''
      return fail(`The setup script stopped${where} with exit code ${exitCode}.`, { exitCode })
    }
    log.end()
    return null
  }

  async function carryOut(job: Omit<Job, 'signal'>, end: AbortController): Promise<boolean> {
    const { run } = job
    const begun = clock.elapsed()
    // The text is the reason of the signal, by which the end of this function tells a timeout from
    // other ends.
    const notLate = clock.after(longestMs, () => end.abort(tooLong))
    // What throws becomes an ordinary failure, so the run is still closed below and doesn't stay
    // `running`. The details go to the log of the platform.
    const failure = await fill({ ...job, signal: end.signal }).catch((error) => {
      told(error)
      return { reason: 'The computer could not be made.' }
    })
    notLate()
    // It may have been ended just as it was done.
    const { aborted, reason } = end.signal
    // A script that succeeded in the moment of the abort doesn't count as done.
    const isDone = !failure && !aborted
    // Later fields win. A script that stops with 7 first gets null as `exitCode`, then 7 from
    // `failure`; an abort then replaces the reason. Where no command failed, as with an unknown
    // repository, null stays.
    runs.change(run, {
      ...{ durationMs: Math.round(clock.elapsed() - begun), finishedAt: now(), exitCode: failure ? null : 0 },
      ...{ ...failure, ...(aborted && { reason: whyEnded(end.signal) }) },
      state: isDone ? 'succeeded' : reason === tooLong ? 'timed_out' : 'failed',
    })
    return isDone
  }

  /** So that nothing goes on when the platform ends. */
  function begin(job: Omit<Job, 'signal'>, end = new AbortController()) {
    // `finally` runs later than the next line even if the work ends quickly, so the entry is not
    // removed before it is there.
    const done = carryOut(job, end).finally(() => underWay.delete(end))
    underWay.set(end, { environment: job.environment.id, done })
    return done
  }

  async function tryOut(job: Omit<Job, 'signal'>) {
    // Taken before anything is fetched. If somebody pushes meanwhile, the copy carries the older
    // print, and the next computer is set up anew instead of trusting it.
    const print = copies.printOf(job.environment, job.setup)
    // Nobody uses the home of a test, so it is moved and not copied.
    if (await begin(job)) await copies.keep(job.environment, print, job.home, true)
    else waste.discard(job.home)
  }

  /** All of it is there, or nothing. */
  async function make(environment: Environment, setup: Setup, home: string, end: AbortController): Promise<boolean> {
    // Everything happens beside the final place. `furnish` takes a home that exists for a finished
    // one, so half of one must not stand there. What an interrupted start left is discarded first.
    const unfinished = `${home}.new`
    waste.discard(unfinished)
    const print = copies.printOf(environment, setup)
    // With a fitting copy nothing runs, and no run is added to the list.
    if (!(await copies.take(environment, print, unfinished))) {
      const run = runs.add(environment.id, environment.revision)
      if (!(await begin({ run, environment, setup, home: unfinished }, end))) {
        waste.discard(unfinished)
        return false
      }
      // Here a copy is made, since this computer goes on using the home.
      await copies.keep(environment, print, unfinished)
    }
    // Copying comes after `begin` has ended or without it, so an abort during it is noticed only
    // here.
    if (end.signal.aborted) {
      waste.discard(unfinished)
      return false
    }
    // The last step, within the same folder: from now on the home counts as complete.
    renameSync(unfinished, home)
    return true
  }

  return {
    areOffered: runTask !== null && trials !== null,
    /** How the next computer will begin. */
    outlook(environment: Environment): { state: string; savedAt?: string; buildId?: string } {
      const kept = copies.stateOf(environment)
      const last = runs.of(environment.id)[0]?.state ?? 'succeeded'
      // A copy that fits is more telling than a test that failed, so it goes first. An environment
      // without runs counts as `succeeded`, and gets the plain state of its copy.
      if (kept.state === 'ready' || last === 'succeeded') return kept
      // Also after a timeout it is `blocked`, not just after a failure.
      return { state: last === 'running' ? 'building' : 'blocked' }
    },
    isTesting: ({ id }: Environment) => tested.has(id),
    /** Tries a setup that may not be saved yet. Called within a write. */
    test(environment: Environment, setup: Setup, key: string | null): SetupRun {
      // The run is stored at once, so the request can answer with it. The work is put off until
      // the write is over.
      const run = runs.add(environment.id, environment.revision, key)
      const home = join(trials!, run.id)
      store.afterwards(() => {
        tested.add(environment.id)
        // Not awaited: the outcome stands in the run, and errors go to `told`. The environment is
        // free for another test whatever happens.
        void tryOut({ run, environment, setup, home })
          .catch(told)
          .finally(() => tested.delete(environment.id))
      })
      return run
    },
    /** Makes the home of a computer, unless it has one. Null when that fails: its next start begins anew. */
    async furnish(computer: Computer, home: string, end: AbortController): Promise<Furnished | null> {
      const environment = computer.environment && environments.load(computer.environment, { id: computer.owner })
      if (!environment) return { variables: {}, project: '' }
      // The branch of a computer replaces that of the first repository alone, in a new object, so
      // the environment itself keeps its own. It also changes the print, so a copy made for
      // another branch isn't taken.
      const repositories = environment.repositories.map((one, at) =>
        at === 0 && computer.branch ? { ...one, branch: computer.branch } : one,
      )
      const setup = { repositories, script: environment.script }
      const isEmpty = repositories.length === 0 && !setup.script.trim()
      // A home that is there is used as it is, so later changes to the script don't reach it. With
      // neither repositories nor script nothing is run.
      if (!existsSync(home) && !isEmpty && !(await make(environment, setup, home, end))) return null
      // `harbour-lights` for a single repository; an empty text when the folder of all checkouts
      // is the project.
      const project = relative(CHECKOUTS_FOLDER, projectOf(repositories.map(({ repo }) => repo)))
      const values = environments.valuesOf(environment)
      const hidden = values.filter(({ secret }) => secret).map(({ name }) => name)
      const variables = Object.fromEntries(values.map(({ name, value }) => [name, value]))
      // Variables are read at each start, also for an old home. The list holds names and no
      // values, and comes last, so a variable of the same name can't replace it.
      return { project, variables: { ...variables, RIDAVUZ_HIDDEN_VARIABLES: hidden.join(',') } }
    },
    /** What there is of an environment that goes. */
    forget(environment: Pick<Environment, 'id'>) {
      // Rows go within the write, set-ups are stopped after it. What these still write in the
      // meantime is dropped by `runs.keep`, which finds no run.
      runs.removeAllOf(environment)
      store.afterwards(() => {
        for (const [end, one] of underWay) if (one.environment === environment.id) end.abort()
        copies.remove(environment)
      })
    },
    // All are told to stop before the first is awaited, so they end side by side. Each `done`
    // comes after its run has been closed in the store.
    async close() {
      for (const end of underWay.keys()) end.abort()
      await Promise.all([...underWay.values()].map(({ done }) => done))
    },
  }
}
