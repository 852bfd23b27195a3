/** What the person is told when a window, or the whole application, doesn't work, and how they get out of it. */
import type { MenuItem, MessageBox, Page, Shell, ShellWindow } from '#desktop/shell.ts'
import { describeFailure } from '#main/engine/handshake.ts'
import { windowInSight } from '#main/quit/inSight.ts'
import type { Quit } from '#main/quit/quit.ts'
import type { HostTexts } from '#main/texts/texts.ts'
import type { ReportSource } from './reports.ts'

export interface DiagnosticsDialogsNeeds {
  shell: Pick<Shell, 'app' | 'windows' | 'dialogs' | 'clipboard'>
  texts: Pick<HostTexts, 'hostTranslate'>
  quit(): Pick<Quit, 'isQuitting' | 'quitWithConfirmation' | 'forceQuit'>
  /** Ends this process at once. */
  end(code: number): void
  /** The whole text for the person, with all that could be read. */
  wholeText(): Promise<string>
  writeDiagnosticReport(source: ReportSource, error: unknown): Promise<string | null>
  noteProblem(kind: string, detail: string): void
  logError(context: string, error: unknown): void
}

export function createDiagnosticsDialogs(needs: DiagnosticsDialogsNeeds) {
  const { shell, quit, writeDiagnosticReport, noteProblem, logError } = needs
  const { hostTranslate } = needs.texts
  /** Pages whose window is being asked about. */
  const gone = new Set<Page>()
  const hung = new Set<Page>()
  /** Pages that were ended on purpose, to be loaded anew. */
  const reloading = new WeakSet<Page>()
  let appErrorShown = false

  /** Its texts are made each time it shows: the language can have changed since. */
  async function showDiagnosticsDialog(on: ShellWindow | null, box: () => MessageBox): Promise<number> {
    const window = on && !on.closed ? on : windowInSight(shell.windows)
    return shell.dialogs.message(window?.closed ? null : window, { title: 'Ridavuz', ...box() })
  }

  /** Says something that the person may not miss, as soon as there is a page to say it on. */
  function tellPerson(text: () => Pick<MessageBox, 'message' | 'detail'>) {
    const show = () =>
      showDiagnosticsDialog(null, () => ({
        kind: 'warning',
        ...text(),
        buttons: [hostTranslate('action.close')],
      })).catch((error) => logError('message', error))
    const showOn = ({ page }: ShellWindow) => {
      if (!page.loading) return void show()
      const off = page.onLoaded(() => {
        off()
        void show()
      })
    }
    const open = windowInSight(shell.windows) ?? shell.windows.all()[0]
    if (open) return showOn(open)
    const off = shell.windows.onOpened((window) => {
      off()
      showOn(window)
    })
  }

  async function copyDiagnosticsText(window: ShellWindow | null): Promise<boolean> {
    const text = await needs.wholeText()
    const answer = await showDiagnosticsDialog(window, () => ({
      kind: 'info',
      message: hostTranslate('diagnostics.copy'),
      detail: text,
      buttons: [hostTranslate('action.cancel'), hostTranslate('action.copy')],
      default: 0,
      cancel: 0,
    }))
    if (answer !== 1) return false
    await shell.clipboard.writeText(text)
    return true
  }

  /** The same, and then says what to do with it. */
  async function copyAndTell(window: ShellWindow | null) {
    try {
      if (!(await copyDiagnosticsText(window))) return
      await showDiagnosticsDialog(window, () => ({
        kind: 'info',
        message: hostTranslate('diagnostics.copied'),
        detail: hostTranslate('diagnostics.copied_detail'),
        buttons: [hostTranslate('update.close')],
      }))
    } catch (error) {
      logError('copy diagnostics', error)
    }
  }

  const copyDiagnosticsMenuItem = (): MenuItem => ({
    id: 'copy-diagnostics',
    label: hostTranslate('diagnostics.copy'),
    run: (window) => void copyAndTell(window),
  })

  /** Asks until the answer is another than "Copy diagnostics". */
  async function askOrCopy(window: ShellWindow | null, box: () => MessageBox): Promise<number> {
    for (;;) {
      const answer = await showDiagnosticsDialog(window, box)
      if (answer !== 1) return answer
      await copyAndTell(window)
    }
  }

  async function showWindowGoneDialog(page: Page, reason: string) {
    const { window } = page
    if (!window || gone.has(page)) return
    gone.add(page)
    try {
      await writeDiagnosticReport('window', `The window's renderer stopped: ${reason}`)
      // Whoever thinks better of quitting still has a window without a page.
      while (!window.closed && !quit().isQuitting()) {
        const answer = await askOrCopy(window, () => ({
          kind: 'warning',
          message: hostTranslate('diagnostics.window_gone'),
          detail: hostTranslate('diagnostics.window_gone_detail'),
          buttons: [
            hostTranslate('diagnostics.reload'),
            hostTranslate('diagnostics.copy'),
            hostTranslate('diagnostics.quit'),
          ],
          default: 0,
          cancel: 0,
        }))
        if (answer === 2) await quit().quitWithConfirmation()
        else if (!window.closed) return void (await page.reload())
      }
    } finally {
      gone.delete(page)
    }
  }

  /** Offers to reload a window whose page doesn't answer, until it does. */
  function watchWindowResponsiveness(window: ShellWindow) {
    const { page } = window
    const ask = async () => {
      noteProblem('window not responding', `window ${window.id}`)
      if (hung.has(page) || quit().isQuitting()) return
      hung.add(page)
      const over = new AbortController()
      const offs = [page.onAnswering(() => over.abort()), page.onCrashed(() => over.abort())]
      try {
        await writeDiagnosticReport('hang', `window ${window.id} is not responding`)
        const answer = await showDiagnosticsDialog(window, () => ({
          kind: 'warning',
          message: hostTranslate('diagnostics.not_responding'),
          detail: hostTranslate('diagnostics.not_responding_detail'),
          buttons: [hostTranslate('diagnostics.wait'), hostTranslate('diagnostics.reload')],
          default: 0,
          cancel: 0,
          signal: over.signal,
        }))
        if (answer !== 1 || over.signal.aborted || window.closed) return
        reloading.add(page)
        await page.crash()
      } finally {
        for (const off of offs) off()
        hung.delete(page)
      }
    }
    page.onHung(() => void ask().catch((error) => logError('window not responding', error)))
  }

  /** A page lost its process. */
  async function pageCrashed(page: Page, { reason, exitCode }: { reason: string; exitCode: number | null }) {
    if (reloading.delete(page)) return page.reload()
    if (reason === 'clean-exit' || quit().isQuitting()) return
    noteProblem('window stopped', `${reason} (exit code ${exitCode ?? 'unknown'})`)
    await showWindowGoneDialog(page, reason)
  }

  /** An error that nobody caught: whatever it left half done, only a new start is sure to be whole. */
  async function handleAppError(error: unknown) {
    if (appErrorShown) return noteProblem('app error', error instanceof Error ? error.message : String(error))
    appErrorShown = true
    await writeDiagnosticReport('app', error)
    if (!shell.app.ready) return needs.end(1)
    try {
      const answer = await askOrCopy(null, () => ({
        kind: 'error',
        message: hostTranslate('diagnostics.app_problem'),
        detail: hostTranslate('diagnostics.app_problem_detail'),
        buttons: [
          hostTranslate('diagnostics.restart'),
          hostTranslate('diagnostics.copy'),
          hostTranslate('diagnostics.quit'),
        ],
        default: 0,
        cancel: 2,
      }))
      if (answer === 0) shell.app.relaunch()
    } catch (failure) {
      noteProblem('app error', describeFailure(failure))
    }
    await quit().forceQuit()
  }

  return {
    showDiagnosticsDialog,
    tellPerson,
    copyDiagnosticsText,
    copyDiagnosticsMenuItem,
    showWindowGoneDialog,
    watchWindowResponsiveness,
    pageCrashed,
    handleAppError,
    wasAppErrorShown: () => appErrorShown,
  }
}
