/** What the host asks of a foreign page, and what the page asks of the person. */
import type { Clock } from '#core/clock.ts'
import { createSignal, type Off } from '#core/signal.ts'
import type { Session } from '#desktop/chromium/pipe/connection.ts'
import type { WebDialog } from '#desktop/shell.ts'
import type { PageTools } from './tools.ts'

export const worldName = 'shell'

/** A script that asks again so soon after an answer, and so often, asks for ever. */
const soonMs = 500
const mostInARow = 20

export function createQuestions(
  session: Session,
  clock: Clock,
  tools: () => Pick<PageTools, 'open' | 'holding' | 'onHeld'>,
) {
  const frameId = session.target!.targetId
  const dialogs = createSignal<[WebDialog]>()
  const choosers = createSignal<[{ multiple: boolean; choose(files: string[]): void }]>()
  /** A dialog is open, and the page stands still. */
  let asking = false
  let inARow = 0
  let answered = Number.NEGATIVE_INFINITY

  session.on('Page.javascriptDialogClosed', () => {
    asking = false
  })
  session.on('Page.javascriptDialogOpening', ({ type, message, defaultPrompt = '' }) => {
    asking = true
    inARow = clock.elapsed() - answered < soonMs ? inARow + 1 : 0
    if (inARow > 0 && inARow % mostInARow === 0) session.tell('Runtime.terminateExecution')
    const answer = (accept: boolean, promptText?: string) => {
      answered = clock.elapsed()
      session.tell('Page.handleJavaScriptDialog', { accept, promptText })
    }
    // A page can't keep the person from leaving it.
    if (type === 'beforeunload') answer(true)
    else if (dialogs.listeners === 0) answer(false)
    else dialogs.tell({ kind: type, message, text: defaultPrompt, answer })
  })

  /** A frame of another site asks for itself. */
  function hearFileChooser(one: Session) {
    one.tell('Page.setInterceptFileChooserDialog', { enabled: true })
    one.on('Page.fileChooserOpened', ({ mode, backendNodeId }) => {
      if (backendNodeId === undefined) return
      const choose = (files: string[]) => one.tell('DOM.setFileInputFiles', { files, backendNodeId })
      choosers.tell({ multiple: mode === 'selectMultiple', choose })
    })
  }
  hearFileChooser(session)

  /** A page that is held at a breakpoint isn't waited for. */
  async function inTime<Answer>(answer: Promise<Answer>, patience: number, ifLate = () => {}): Promise<Answer> {
    const offs: Off[] = []
    const never = new Promise<never>((_, failed) => {
      const giveUp = () => failed(new Error('The page stands still at a breakpoint.'))
      if (tools().holding) giveUp()
      offs.push(
        tools().onHeld(giveUp),
        clock.after(patience, () => {
          ifLate()
          failed(new Error('The page gave no answer in time.'))
        }),
      )
    })
    answer.catch(() => {})
    return Promise.race([answer, never]).finally(() => {
      for (const off of offs) off()
    })
  }

  async function call(source: string, values: unknown[], patience: number): Promise<unknown> {
    const answer = session.send('Page.createIsolatedWorld', { frameId, worldName }).then(({ executionContextId }) =>
      session.send('Runtime.callFunctionOn', {
        executionContextId,
        functionDeclaration: `function (...values) { return (${source})(...values) }`,
        arguments: values.map((value) => ({ value })),
        awaitPromise: true,
        returnByValue: true,
        userGesture: true,
      }),
    )
    const { result, exceptionDetails } = await inTime(answer, patience, () => {
      // A script that never comes to an end would hold every later question too. One that somebody inspects may only stand.
      if (!asking && !tools().open) session.tell('Runtime.terminateExecution')
    })
    if (exceptionDetails) {
      const { exception, text } = exceptionDetails
      throw new Error((exception?.description ?? text).split('\n    at ')[0])
    }
    return result.value
  }

  return { call, inTime, hearFileChooser, onDialog: dialogs.on, onFileChooser: choosers.on }
}
