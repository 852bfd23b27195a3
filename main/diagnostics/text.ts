/** The one text that a person can hand over when they ask for help. */
import { inspect } from 'node:util'
import type { Clock } from '#core/clock.ts'
import type { Shell } from '#desktop/shell.ts'
import { type Build, locateEngineExecutable } from '#main/engine/executable.ts'
import type { Environment } from '#main/run/run.ts'
import type { Redaction } from '#main/secrets/redaction.ts'
import type { HostTexts } from '#main/texts/texts.ts'
import type { LastRunSummary } from './lastRun.ts'
import type { ProblemEntry } from './problems.ts'
import { listCrashDumps, type ReportSource } from './reports.ts'

export interface DiagnosticsTextNeeds {
  shell: Pick<Shell, 'app' | 'windows'>
  clock: Clock
  environment: Environment
  build: Build & { version: string }
  system: { platform: string; release: string; architecture: string }
  texts: Pick<HostTexts, 'currentLocale'>
  secrets: Pick<Redaction, 'redactForDiagnostics' | 'shortenHomePath'>
  services: DiagnosticsFacts
  recentProblems(): ProblemEntry[]
  lastRunRecord(): LastRunSummary | null
  describeWindows(): string[]
  describeSavedReports(): string[]
}

/** What other services say about themselves. */
export interface DiagnosticsFacts {
  isReplay(): boolean
  describeUpdates(): string
  usageReportingOn(): boolean
  isSignedIn(): boolean
}

/**
 * Without options the text is the general part alone; `saved`, `models` and `error` each add a
 * part of their own.
 */
export interface DiagnosticsTextOptions {
  /** With the reports that were saved before. */
  saved?: boolean
  /** The line for each window's model. */
  models?: string[]
  /** The problem that the text is about. */
  error?: unknown
  source?: ReportSource
}

const errorLength = 16_000

export function createDiagnosticsText(needs: DiagnosticsTextNeeds) {
  const { shell, clock, environment, build, system, secrets, services } = needs
  // The time given as `up` counts from this call, not from the start of the process.
  const startedAt = clock.elapsed()
  const iso = () => new Date(clock.now()).toISOString()

  async function describeEngineExecutable() {
    const located = await locateEngineExecutable(environment, build)
    if ('error' in located) return located.error === 'missing' ? 'not found' : 'not found at the configured path'
    const { path } = located
    // Where the file lies is asked before how it was configured: a configured path inside the
    // resources folder is called bundled too. In a build without resources nothing is.
    const bundled = build.resources !== null && path.startsWith(build.resources)
    const how = bundled ? 'bundled' : environment.RIDAVUZ_ENGINE_BIN ? 'configured path' : 'installed'
    return `${how}, ${secrets.shortenHomePath(path)}`
  }

  // Gathers everything as lines, the error last, and joins them at the end. Empty lists of dumps
  // or problems still show `none`, so that a reader can tell them from parts that were left out.
  async function buildDiagnosticsText({ saved, models, error, source }: DiagnosticsTextOptions = {}) {
    // Awaited before anything else is read. From here on there is no other wait, so the time, the
    // problems and the windows in one text belong to the same moment.
    const executable = await describeEngineExecutable()
    const { versions, crashDumps } = shell.app
    // Nothing is claimed of dumps where the shell collects none.
    const dumps = crashDumps === null ? null : listCrashDumps(crashDumps)
    const problems = needs.recentProblems()
    const lastRun = needs.lastRunRecord()
    const reporting = services.usageReportingOn() ? 'on' : 'off'
    const lines = [
      'Ridavuz diagnostics',
      `Created: ${iso()}`,
      '',
      `App: ${build.version} (${build.packaged ? 'packaged' : 'development'}${services.isReplay() ? ', replay' : ''})`,
      `Runtime: Desktop shell ${versions.shell}, Chromium ${versions.web}, Node.js ${versions.script}`,
      `System: ${system.platform} ${system.release} ${system.architecture}, language ${needs.texts.currentLocale()}, ` +
        `up ${Math.floor((clock.elapsed() - startedAt) / 1000)} s`,
      `Updates: ${services.describeUpdates()}`,
      `Settings: usage reporting ${reporting}${dumps ? '; crash reports are kept on this computer and never sent' : ''}`,
      `Account: ${services.isSignedIn() ? 'signed in' : 'not signed in'}`,
      `Engine executable: ${executable}`,
      `Windows: ${shell.windows.all().length}`,
      ...needs.describeWindows(),
      ...(models
        ? ["Model (each window's Engine; a session can choose another, shown with its failures):", ...models]
        : []),
      '',
      ...(dumps
        ? [
            `Crash dumps (${dumps.length}, kept on this computer):`,
            ...orNone(dumps.map(({ name, bytes, time }) => `  ${name} · ${bytes} bytes · ${time}`)),
          ]
        : ['Crash dumps: not collected']),
      '',
      `Recent problems (${problems.length}):`,
      ...describeProblems(problems),
    ]
    // After a first start, for example, there is no record, and then the whole part is left out.
    if (lastRun) {
      const started = lastRun.startedAt ? `, started ${lastRun.startedAt}` : ''
      const { length } = lastRun.problems
      lines.push('', `Last run (closed ${lastRun.ended}${started}), problems (${length}):`)
      lines.push(...describeProblems(lastRun.problems))
    }
    if (saved) lines.push(...needs.describeSavedReports())
    // Undefined means that the text is about no problem. A thrown null does count, and is
    // described as `null`.
    if (error !== undefined) {
      // Cut after the secrets are out: half a secret would look like none.
      const what = secrets.redactForDiagnostics(describeError(error)).slice(0, errorLength)
      // `describeReport` finds the problem in a saved report by the beginning of this line, so the
      // two must change together.
      lines.push('', `This problem (${source ?? 'app'}):`, what)
    }
    // The whole goes through the redaction once more, since the lines about windows, models,
    // updates and saved reports went in as they came.
    return `${secrets.redactForDiagnostics(lines.join('\n'))}\n`
  }

  return { buildDiagnosticsText, describeEngineExecutable }
}

const orNone = (lines: string[]) => (lines.length > 0 ? lines : ['  none'])

const describeProblems = (problems: ProblemEntry[]) =>
  orNone(
    problems.map(({ at, kind, detail, repeats }) => {
      // The count includes the first time: three in a row are one entry with `(3 times)`.
      const again = repeats === undefined ? '' : ` (${repeats} times)`
      // Further lines of a detail are indented by four spaces, so that none of them looks like a
      // new entry, which has two.
      return `  ${at} ${kind}: ${detail.replace(/\r?\n/g, '\n    ')}${again}`
    }),
  )

/**
 * Anything can be thrown, not only errors: a string stands as it is, and other values are printed
 * by `inspect`, nested down to a depth of four.
 */
function describeError(error: unknown) {
  if (!(error instanceof Error)) return typeof error === 'string' ? error : inspect(error, { depth: 4 })
  const said = `${error.name}: ${error.message}`
  const stack = error.stack ?? ''
  // V8 writes name and message at the head of the stack when the error is made. If one of them was
  // changed later, or there is no stack, they are put in front; otherwise they would only stand
  // there twice.
  return stack.startsWith(said) ? stack : `${said}\n${stack}`
}
