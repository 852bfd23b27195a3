/** A shell in which the agent's commands run, in the Engine. It is asked for what it has written, and told what is typed. */
import { type Clock, systemClock } from '#core/clock.ts'
import type { TerminalSize } from '#core/records/terminals.ts'
import { textPieces } from '#core/records/terminals.ts'
import { ask, type EngineHost } from '#renderer/foundation/failure/ask.ts'
import { type Answer, codeOf } from '#renderer/foundation/failure/failure.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { INPUT_PIECE, type TerminalSink, type TerminalTransport } from './transport.ts'

export interface EngineTerminalScope {
  api: EngineHost
  threadId: string
  /** The window's folder. */
  workspace: string | null
}

export interface EngineTerminalHandlers {
  /** Something to read above the screen; null takes it away. */
  notice(text: string | null): void
  /** The Engine doesn't know it any more. */
  lost(): void
}

export interface EngineTransport extends TerminalTransport {
  /** Reads and types nothing more. */
  halt(): void
}

const INTERRUPT = '\u0003'
/**
 * Marks the end of old output too: a read that brings fewer bytes than this ends the replay.
 */
const mostRead = 65_536
/**
 * A limit in UTF-8 bytes for joining pieces; a piece that stands first in the queue goes out
 * whatever its length.
 */
const mostTyped = 1024
const resizeAfterMs = 200
const busyMs = 50
const failedMs = 1000
const folderMs = 2000
/** An interrupt that the Engine has waited for so long in vain. */
const unansweredMs = 1900

const bytesIn = (text: string) => new TextEncoder().encode(text).length

export function EngineTerminalTransport(
  { api, threadId, workspace }: EngineTerminalScope,
  terminal: string,
  handlers: EngineTerminalHandlers,
  clock: Clock = systemClock,
): EngineTransport {
  // Goes with each request, so the Engine can tell when the window's folder is no longer the one
  // it expects.
  const asked = { params: { id: threadId, terminal }, expectedWorkspace: workspace }
  // Final: nothing sets it back, and reading, typing, resizing and ending all stop at it.
  let isOver = false
  // Lets one loop at a time empty the queue, so that no request overtakes another.
  let isSending = false
  let queue: string[] = []
  let notice: 'input' | 'folder' | null = null
  let cancelResize = () => {}
  /** As long as it is drawn what was written before: the questions in it have been answered. */
  let isReplaying = true

  function halt() {
    isOver = true
    queue = []
    cancelResize()
  }
  // Several requests may learn of the loss; the check lets `lost` be reported once.
  function lose() {
    if (isOver) return
    halt()
    handlers.lost()
  }
  // A null key clears only a notice of the same kind: typing that goes through doesn't take away
  // the word about the folder.
  function tell(kind: NonNullable<typeof notice>, key: TextKey | null) {
    if (key === null && notice !== kind) return
    notice = key && kind
    handlers.notice(key && translate(key))
  }

  // Needs a queue that isn't empty. From b, c, interrupt, d it first gives "bc", then the
  // interrupt alone, then "d".
  function nextBatch(): string {
    let batch = queue.shift()!
    if (batch === INTERRUPT) return batch
    while (queue.length && queue[0] !== INTERRUPT && bytesIn(batch + queue[0]) < mostTyped) batch += queue.shift()
    return batch
  }

  async function send() {
    if (isSending) return
    isSending = true
    while (queue.length) {
      const batch = nextBatch()
      // An interrupt that fails with status 500 is told differently when the Engine took long over
      // it.
      const began = clock.elapsed()
      const body = { data: batch, encoding: 'text' as const }
      const { kind, answer } = await ask(api, 'POST /v1/threads/{id}/terminals/{terminal}/input', { ...asked, body })
      if (kind === 'done') {
        tell('input', null)
        continue
      }
      // Nobody knows what has arrived, so nothing is typed twice.
      queue = []
      if (answer?.status === 404) lose()
      else if (answer && codeOf(answer) === 'terminal_exited') halt()
      else if (!isOver) tell('input', refusalOf(answer, batch === INTERRUPT && clock.elapsed() - began >= unansweredMs))
    }
    isSending = false
  }

  // Each call replaces the one still waiting, so while a window is dragged only the last size is
  // sent.
  function resize({ rows, cols }: TerminalSize) {
    if (isOver) return
    cancelResize()
    cancelResize = clock.after(resizeAfterMs, async () => {
      const name = 'POST /v1/threads/{id}/terminals/{terminal}/resize'
      const { answer } = await ask(api, name, { ...asked, body: { rows, cols } })
      if (answer?.status === 404) lose()
    })
  }

  function open(sink: TerminalSink, size: TerminalSize): () => void {
    // A size that never changes would otherwise never reach the Engine.
    resize(size)
    let isOpen = true
    let cursor = 0
    let empty = 0
    let cancelNext = () => {}
    const again = (ms: number) => {
      if (isOpen && !isOver) cancelNext = clock.after(ms, () => void read())
    }

    async function read() {
      if (document.hidden) return again(failedMs)
      const query = { cursor, max_bytes: mostRead, format: 'base64' as const }
      const name = 'GET /v1/threads/{id}/terminals/{terminal}/output'
      const { kind, answer, body } = await ask(api, name, { ...asked, query })
      // The view may have closed or the terminal ended during the request; the sink must get
      // nothing after that.
      if (!isOpen || isOver) return
      if (kind !== 'done' || !body) {
        empty++
        if (answer?.status === 404) return lose()
        const code = answer && codeOf(answer)
        if (code === 'workspace_changed') return
        if (code !== 'thread_workspace_unavailable') return again(failedMs)
        tell('folder', 'terminal.folder_unavailable')
        return again(folderMs)
      }
      tell('folder', null)
      // Asked from 100 and answered from 300, the Engine no longer has the 200 bytes between.
      if (body.gap || body.offset > cursor) sink.trimmed()
      // Passed on as bytes, since a character may be split between two reads.
      const bytes = Uint8Array.from(atob(body.data), (char) => char.charCodeAt(0))
      // An Engine that gives it in pieces fills each but the last.
      const shown = () => {
        // Runs when the piece has been drawn, and only then may input pass.
        if (bytes.length !== mostRead) isReplaying = false
      }
      // An empty first piece goes to `replay` as well, because its callback is what lets input
      // through.
      if (cursor === 0 && isReplaying) sink.replay(bytes, size, shown)
      else if (bytes.length) sink.write(bytes, shown)
      cursor = body.next_cursor
      // Not running alone isn't enough: what it wrote last has to be read first.
      if (bytes.length === 0 && !body.running) {
        halt()
        const code = body.exit_code
        return sink.gone(code === null ? null : translate('terminal.exited', { code }))
      }
      empty = bytes.length ? 0 : empty + 1
      // After output the next read follows in 50 ms. Quiet reads stretch the pause to 250, 350 and
      // so on, up to 1000 ms.
      again(bytes.length ? busyMs : Math.min(1000, 150 + 100 * empty))
    }
    void read()
    return () => {
      isOpen = false
      // The next `open` starts at cursor 0 and draws the old output again, questions included.
      isReplaying = true
      cancelNext()
      cancelResize()
    }
  }

  return {
    halt,
    open,
    resize,
    input(text) {
      if (isOver || isReplaying) return
      // Nothing that was pasted before an interrupt may hold it up.
      const parts = text.split(/(\u0003)/).filter(Boolean)
      queue.push(...parts.flatMap((part) => textPieces(part, INPUT_PIECE)))
      void send()
    },
    clear: () => void ask(api, 'POST /v1/threads/{id}/terminals/{terminal}/clear', asked),
    // Tells whether the Engine took the request. Reading goes on, and the end itself is reported
    // from there.
    async end() {
      if (isOver) return false
      const { kind, answer } = await ask(api, 'POST /v1/threads/{id}/terminals/{terminal}/kill', asked)
      if (answer?.status === 404) lose()
      return kind === 'done'
    },
  }
}

function refusalOf(answer: Answer, isLateInterrupt: boolean): TextKey {
  const code = answer && codeOf(answer)
  if (answer?.status === 403) {
    if (code === 'thread_shell_disabled') return 'terminal.shell_off'
    return code === 'terminal_posture_changed' ? 'terminal.posture_changed' : 'terminal.policy_denied'
  }
  if (code === 'thread_workspace_unavailable') return 'terminal.folder_unavailable'
  if (answer?.status === 400) return 'terminal.input_too_long'
  // A 500 for an interrupt after 2000 ms counts as an interrupt without confirmation, after 300 ms
  // as input without one. No answer at all ends here too.
  return answer?.status === 500 && isLateInterrupt ? 'terminal.interrupt_unconfirmed' : 'terminal.input_unconfirmed'
}
