/** What a page writes to its console, and what the browser notes there about it. */
import type { Protocol } from 'devtools-protocol'
import { createSignal } from '#core/signal.ts'
import { toHost } from '#desktop/chromium/addresses.ts'
import type { Session } from '#desktop/chromium/pipe/connection.ts'
import type { Page } from '#desktop/shell.ts'

type Line = Parameters<Parameters<Page['onConsole']>[0]>[0]

const levels: Record<string, Line['level']> = {
  error: 'error',
  assert: 'error',
  warning: 'warning',
  debug: 'debug',
  verbose: 'debug',
}

const textOf = ({ value, description }: Protocol.Runtime.RemoteObject) =>
  typeof value === 'string' ? value : (description ?? JSON.stringify(value) ?? 'undefined')

/** Everything but the first script's own word, which begins with `secret`. */
export function hearConsole(session: Session, secret: string): Page['onConsole'] {
  const lines = createSignal<[Line]>()
  session.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
    if (args[0]?.value === secret) return
    const frame = stackTrace?.callFrames[0]
    lines.tell({
      level: levels[type] ?? 'info',
      text: args.map(textOf).join(' '),
      source: toHost(frame?.url ?? ''),
      line: (frame?.lineNumber ?? -1) + 1,
    })
    // The browser keeps every logged object for whoever may still ask; nobody will.
    for (const { objectId } of args) if (objectId) session.tell('Runtime.releaseObject', { objectId })
  })
  session.on('Runtime.exceptionThrown', ({ exceptionDetails: { text, exception, url, lineNumber } }) => {
    const described = exception?.description ?? (exception ? textOf(exception) : '')
    lines.tell({ level: 'error', text: `${text} ${described}`.trim(), source: toHost(url ?? ''), line: lineNumber + 1 })
  })
  session.on('Log.entryAdded', ({ entry }) => {
    const { level, text, url, lineNumber } = entry
    // The browser says this of every document that may not open windows.
    if (text.startsWith('An iframe which has both allow-scripts and allow-same-origin')) return
    // It asks every site for an icon that nobody sees.
    if (url?.endsWith('/favicon.ico')) return
    lines.tell({ level: levels[level] ?? 'info', text, source: toHost(url ?? ''), line: (lineNumber ?? -1) + 1 })
  })
  session.tell('Log.enable')
  return lines.on
}
