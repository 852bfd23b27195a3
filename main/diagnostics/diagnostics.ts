/**
 * What went wrong, kept on this computer so that the person can hand it over in one text when they ask for help.
 *
 *   problems.ts  the list of recent failures       text.ts      the text, with windows.ts and reports.ts
 *   lastRun.ts   how the last run ended            dialogs.ts   what the person is told and can do
 *   console.ts   what host and pages log           sessions.ts  conversations that can't be read any more
 */
import { join } from 'node:path'
import type { Handlers } from '#core/channels/types.ts'
import type { Clock } from '#core/clock.ts'
import type { Shell } from '#desktop/shell.ts'
import { describeFailure, type Fetch } from '#main/engine/handshake.ts'
import type { OwnProcess } from '#main/quit/quit.ts'
import type { Redaction } from '#main/secrets/redaction.ts'
import type { HostTexts } from '#main/texts/texts.ts'
import type { WindowContext, WindowContexts } from '#main/windows/context.ts'
import { createConsoleHooks, type OwnConsole } from './console.ts'
import { createDiagnosticsDialogs, type DiagnosticsDialogsNeeds } from './dialogs.ts'
import { createLastRun } from './lastRun.ts'
import { createProblems } from './problems.ts'
import { createReportFiles, type ReportSource } from './reports.ts'
import { createSessionScan } from './sessions.ts'
import { createDiagnosticsText, type DiagnosticsFacts, type DiagnosticsTextNeeds } from './text.ts'
import { createWindowLines } from './windows.ts'

/**
 * The parts take what they need from this one object, which is passed on to several of them by
 * spreading. A field renamed here must be renamed in their needs too.
 */
export interface DiagnosticsNeeds extends Pick<DiagnosticsTextNeeds, 'environment' | 'build' | 'system'> {
  shell: Pick<Shell, 'app' | 'windows' | 'dialogs' | 'clipboard'>
  clock: Clock
  fetch: Fetch
  userData: string
  windowContexts: WindowContexts
  texts: Pick<HostTexts, 'hostTranslate' | 'currentLocale' | 'onHostLocaleChange'>
  secrets: Redaction
  console: OwnConsole
  process: OwnProcess
  quit: DiagnosticsDialogsNeeds['quit']
  /**
   * `broadcastHostState` is called when the count of unreadable conversations changes and when the
   * person dismisses the notice about the last run.
   */
  services: DiagnosticsFacts & { broadcastHostState(): void }
}

export type Diagnostics = ReturnType<typeof createDiagnostics>

/**
 * Puts the parts together and hands out their functions. The listeners on process, application and
 * windows are set up by `initDiagnostics`, so that has to be called once, before the first window
 * opens.
 */
export function createDiagnostics(needs: DiagnosticsNeeds) {
  const { shell, clock, texts, secrets, services } = needs
  const { app } = shell
  const folder = join(needs.userData, 'diagnostics')
  const problems = createProblems({ clock, secrets })
  const { noteProblem } = problems
  const lastRun = createLastRun({ clock, pid: needs.process.pid, problems })
  const reports = createReportFiles({ clock, folder: join(folder, 'reports') })
  const lines = createWindowLines(needs)
  const { buildDiagnosticsText, describeEngineExecutable } = createDiagnosticsText({
    ...needs,
    ...problems,
    ...lastRun,
    ...reports,
    ...lines,
  })
  const sessions = createSessionScan({ clock, noteProblem, changed: services.broadcastHostState })
  const { hookConsole, pageConsoleHook } = createConsoleHooks({ console: needs.console, secrets, noteProblem })
  const dialogs = createDiagnosticsDialogs({
    ...needs,
    // Exiting this way still fires the "exit" event, so the problems are saved even when there was
    // no time for an orderly quit.
    end: (code) => needs.process.exit(code),
    async wholeText() {
      // Models come from each window's Engine, which may be the very thing that is broken. A
      // failure here costs the text that section and not the whole copy.
      const models = await lines.describeWindowModels().catch(() => undefined)
      return buildDiagnosticsText({ saved: true, models })
    },
    writeDiagnosticReport,
    noteProblem,
    logError,
  })
  // Set when the browser is lost and read when the application quits, to choose whether the run is
  // marked as ended.
  let browserCrashed = false

  /** For failures that the person need not hear of. */
  function logError(context: string, error: unknown) {
    // The prefix matters: by it the hooked console knows the line as ours and notes it as a
    // problem too.
    needs.console.error(`[ridavuz] ${context}: ${secrets.redactRegistered(describeFailure(error))}`)
  }

  /** Answers its path, or null when it could not be written. */
  async function writeDiagnosticReport(source: ReportSource, error: unknown): Promise<string | null> {
    // Building the text is inside as well, so a failure there is logged and answered with null.
    // Callers are often dealing with an error already and must not get another.
    try {
      return reports.saveReport(source, await buildDiagnosticsText({ source, error }))
    } catch (failure) {
      logError('diagnostic report could not be written', failure)
      return null
    }
  }

  /** A failure that deserves a report of its own. */
  function reportProblem(source: ReportSource, kind: string, detail: string, limit = 2000) {
    noteProblem(kind, detail, limit)
    // Redacted before it is cut, since half a secret would no longer be recognised. Nobody waits
    // for the report.
    void writeDiagnosticReport(source, `${kind}: ${secrets.redactForDiagnostics(detail).slice(0, limit)}`)
  }

  /** Before anything else begins, so that nothing goes wrong unnoticed. */
  function initDiagnostics(localeChanged: () => void) {
    texts.onHostLocaleChange(localeChanged)
    // Takes over what the last run left in the folder, before this run notes problems of its own.
    lastRun.initLastRun(folder)
    // On exit no asynchronous work gets done any more, so this is the last chance for problems
    // still waiting to be written.
    needs.process.on('exit', problems.saveProblems)
    app.onGone((why) => {
      noteProblem('helper stopped', `browser ${why}`)
      // Other reasons are noted too, but they leave the run free to be marked as ended.
      browserCrashed = why === 'crashed'
    })
    app.onWillQuit(() => {
      // To the person a run that lost all its windows at once didn't end well; its mark stays.
      if (browserCrashed) problems.saveProblems()
      else lastRun.markRunEnded(dialogs.wasAppErrorShown())
    })
    // From here on our own lines in the console are noted as problems, including those of
    // `logError`.
    hookConsole()
    // With this listener Node.js no longer ends the process by itself, so `handleAppError` has to
    // see to it that the application quits.
    needs.process.on('uncaughtException', (error) => void dialogs.handleAppError(error))
    needs.process.on('unhandledRejection', (reason) => noteProblem('unhandled rejection', describeFailure(reason)))
    app.onHelperLost(({ name, reason, exitCode }) => {
      // A helper that ended cleanly is no failure. An exit code of 0 is still shown as 0, and only
      // a missing one as "unknown".
      if (reason !== 'clean-exit')
        noteProblem('helper stopped', `${name} ${reason} (exit code ${exitCode ?? 'unknown'})`)
    })
    const { version, packaged } = needs.build
    // Reaches windows that open from now on, so a window opened earlier would go unwatched.
    shell.windows.onOpened((window) => {
      const { page } = window
      pageConsoleHook(page, packaged ? version : `${version}, development`)
      dialogs.watchWindowResponsiveness(window)
      // Caught here so that a failing dialog is logged with its context and doesn't end up as an
      // unhandled rejection.
      page.onCrashed((loss) => void dialogs.pageCrashed(page, loss).catch((error) => logError('window stopped', error)))
    })
  }

  return {
    noteProblem,
    reportProblem,
    logError,
    recentProblems: problems.recentProblems,
    lastRunRecord: lastRun.lastRunRecord,
    lastRunUnexpected: lastRun.lastRunUnexpected,
    dismissLastRun: lastRun.dismissLastRun,
    // Returns at once, and the count follows when the scan is through.
    scanUnreadableSessions: (runtimeFolder: string) => void sessions.scanUnreadableSessions(runtimeFolder),
    unreadableSessionCount: sessions.unreadableSessionCount,
    clearUnreadableSessions: sessions.clearUnreadableSessions,
    buildDiagnosticsText,
    describeEngineExecutable,
    writeDiagnosticReport,
    copyDiagnosticsText: dialogs.copyDiagnosticsText,
    copyDiagnosticsMenuItem: dialogs.copyDiagnosticsMenuItem,
    showDiagnosticsDialog: dialogs.showDiagnosticsDialog,
    tellPerson: dialogs.tellPerson,
    handleAppError: dialogs.handleAppError,
    initDiagnostics,
    handlers: {
      'vl:copy-diagnostics': () => dialogs.copyDiagnosticsText(null),
      'vl:dismiss-last-run'() {
        // The notice covers the last run and the unreadable conversations together, so both are
        // cleared before the windows are told once.
        lastRun.dismissLastRun()
        sessions.clearUnreadableSessions()
        services.broadcastHostState()
      },
      'vl:note-failure': (_, kind, detail) => noteProblem(`${kind} failed`, detail, 1000),
    } satisfies Partial<Handlers<WindowContext>>,
  }
}
