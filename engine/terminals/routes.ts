/** What pages ask about the agent's terminals. What the person types there is bound by the same fence as the agent. */
import { terminalLines } from '#core/engine/terminals.ts'
import { answers } from '#engine/http/answers.ts'
import { type Answer, ok, problem, type Route } from '#engine/http/route.ts'
import type { Posture } from '#engine/records.ts'
import { enterFenced } from '#engine/tools/fence/fence.ts'
import { PathRefused } from '#engine/workspace/paths.ts'
import type { Workspaces } from '#engine/workspace/workspaces.ts'
import type { Allowed, Terminal } from './terminal.ts'

/**
 * The two functions are called again for each request that needs them, so a change of folder or
 * posture holds from the next request on.
 */
export interface TerminalRoutesNeeds {
  workspaces: Workspaces
  /** The folder that this Engine was started in. */
  folder: string
  /** Where a conversation works; null when in no folder of its own, undefined when there is no such conversation. */
  threadFolder(id: string): string | null | undefined
  threadPosture(id: string): Posture
}

/**
 * Both the default and the ceiling for one answer of output. At cursor 0 the log pays no heed to
 * it and gives all that it keeps.
 */
const mostBytes = 256 * 1024
/**
 * Counted in UTF-16 units, as `length` does, not in bytes.
 */
const longestInput = 64 * 1024
const largest = 1000

export function terminalRoutes({ workspaces, folder, threadFolder, threadPosture }: TerminalRoutesNeeds): Route[] {
  const { terminals } = workspaces

  // Worked out anew for each input, as the posture may have changed since the program in front was
  // started. Without a folder of its own, a conversation is held to the one that the Engine was
  // started in.
  async function allowedNow(thread: string): Promise<Allowed> {
    const fence = await enterFenced(workspaces, threadFolder(thread) ?? folder, threadPosture(thread))
    return {
      folder: fence.inside.root,
      isFree: fence.isFree,
      // Put off until a shell is really opened: keys for a program that runs already don't need
      // it. Nothing aborts this signal.
      reach: () => fence.reach(new AbortController().signal),
    }
  }

  // Wraps a handler so that it gets the terminal itself. The id is looked up only among those of
  // the conversation in the path, so an id that isn't among them gives a 404.
  const withTerminal =
    <Asked extends { params: { id: string; terminal: string } }, Body>(
      answer: (terminal: Terminal, asked: Asked) => Answer<Body> | Promise<Answer<Body>>,
    ) =>
    (asked: Asked) => {
      const { id, terminal } = asked.params
      const found = terminals.of(id).find((one) => one.id === terminal)
      return found ? answer(found, asked) : problem(404, 'terminal_not_found', 'There is no such terminal.')
    }

  return answers(terminalLines, {
    'GET /v1/terminals/running': () =>
      ok({ terminals: terminals.running().map(({ id, name, folders }) => ({ terminal_id: id, name, folders })) }),

    async 'GET /v1/threads/{id}/terminals'({ params: { id } }) {
      const own = threadFolder(id)
      // Only undefined means unknown. Null passes, and takes the Engine's folder below.
      if (own === undefined) return problem(404, 'thread_not_found', 'There is no such conversation.')
      const workspace = own ?? folder
      try {
        // Entered only to learn whether it can be: a refused path becomes a 409 here, before
        // anything is listed.
        await workspaces.enter(workspace)
      } catch (error) {
        return folderProblem(error)
      }
      return ok({
        thread_id: id,
        workspace,
        instance: terminals.instance,
        terminals: terminals
          .of(id)
          .map((one) => ({ terminal_id: one.id, name: one.name, running: !one.isOver, exit_code: null })),
      })
    },

    'GET /v1/threads/{id}/terminals/{terminal}/output': withTerminal((terminal, { query }) => {
      // An absent cursor is 0, which asks for all that is kept. Text such as 'abc' becomes NaN and
      // is refused below, as is '1.5'.
      const [cursor, most] = [Number(query.get('cursor') ?? 0), Number(query.get('max_bytes') ?? mostBytes)]
      if (!isCount(cursor) || !isCount(most) || most === 0) {
        return problem(400, 'invalid_number', 'Cursor and length are whole numbers.')
      }
      // Too great a length is cut down, not refused; the page goes on from `next_cursor`.
      const { offset, next, gap, data } = terminal.read(cursor, Math.min(most, mostBytes))
      return ok({
        terminal_id: terminal.id,
        offset,
        next_cursor: next,
        gap,
        encoding: 'base64',
        data: data.toString('base64'),
        running: !terminal.isOver,
        exit_code: null,
      })
    }),

    'POST /v1/threads/{id}/terminals/{terminal}/input': withTerminal(async (terminal, { params, body }) => {
      const { data, encoding } = body
      if (typeof data !== 'string' || encoding !== 'text' || data.length > longestInput) {
        return problem(400, 'invalid_input', 'That can’t be typed at once.')
      }
      // Asked before anything is typed, since the first key may start a shell.
      if (!workspaces.allowsCommands()) {
        return problem(403, 'thread_shell_disabled', 'Commands are switched off in the settings.')
      }
      try {
        // The fence is worked out first: if the folder is refused, nothing has been typed yet. A
        // shell that fails to open ends in the same catch.
        const how = await terminal.type(data, await allowedNow(params.id))
        if (how === 'over') return problem(409, 'terminal_exited', 'This terminal has ended.')
        if (how === 'changed') {
          return problem(403, 'terminal_posture_changed', 'What this conversation may do has changed meanwhile.')
        }
        // Bytes in UTF-8, so 'ä' counts as 2 here but as 1 against `longestInput`.
        return ok({ terminal_id: terminal.id, written: Buffer.byteLength(data) })
      } catch (error) {
        return folderProblem(error)
      }
    }),

    'POST /v1/threads/{id}/terminals/{terminal}/resize': withTerminal((terminal, { body }) => {
      const [rows, cols] = [Number(body.rows), Number(body.cols)]
      // A missing value becomes NaN and fails here; 0 fails too, 1 and 1000 pass.
      if (![rows, cols].every((one) => isCount(one) && one > 0 && one <= largest)) {
        return problem(400, 'invalid_size', 'No terminal has that size.')
      }
      terminal.resize({ rows, columns: cols })
      return ok({ terminal_id: terminal.id, rows, cols })
    }),

    'POST /v1/threads/{id}/terminals/{terminal}/clear': withTerminal((terminal) => {
      terminal.clear()
      return ok({ terminal_id: terminal.id })
    }),

    'POST /v1/threads/{id}/terminals/{terminal}/kill': withTerminal((terminal) => {
      // Read before `end()`, which sets `isOver`: afterwards this would be false each time. A
      // second kill answers false.
      const killed = !terminal.isOver
      terminal.end()
      return ok({ terminal_id: terminal.id, killed })
    }),
  })
}

/**
 * Refuses NaN, infinities, fractions, and whole numbers too large to be exact.
 */
const isCount = (value: number) => Number.isSafeInteger(value) && value >= 0

/**
 * Turns only a refused path into an answer. Any other error is thrown on to the caller.
 */
function folderProblem(error: unknown): Answer<never> {
  if (error instanceof PathRefused) return problem(409, 'thread_workspace_unavailable', error.message)
  throw error
}
