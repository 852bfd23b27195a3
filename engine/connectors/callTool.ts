/** One call of a server's tool: it shows a row, and asks where it must. */
import { deed, done } from '#engine/tools/deeds/deed.ts'
import { failed, tell } from '#engine/tools/model/define.ts'
import type { ToolCall, ToolResult } from '#engine/tools/tool.ts'
import type { Workspaces } from '#engine/workspace/workspaces.ts'
import { ServerTrouble } from './connection.ts'
import type { Connectors, OfferedTool } from './connectors.ts'
import { detailOf, imagesOf, textOf } from './results.ts'
import { levelOf, placeOf, type Server } from './roster.ts'

export interface CallNeeds {
  connectors: Connectors
  workspaces: Pick<Workspaces, 'isTrusted'>
}

export type CallTool = ReturnType<typeof createCallTool>

const showEvery = 500

export function createCallTool({ connectors, workspaces }: CallNeeds) {
  const { pool, clock, callPatienceMs: patienceMs } = connectors

  /** `name` is the agent's for it, and `input` can be anything. */
  return async (tool: OfferedTool, name: string, input: unknown, { id, turn }: ToolCall): Promise<ToolResult> => {
    const server = await connectors.current(tool.from)
    const level = server ? levelOf(server, tool.name) : 'off'
    if (!server || level === 'off') return failed('The person has switched this tool off. Go on without it.')
    const given = typeof input === 'object' && input !== null ? (input as Record<string, unknown>) : {}
    const summary = `Use ${tool.name} of ${server.title}`
    const isLocal = server.url === null
    // What is done elsewhere writes no files here.
    const row = {
      kind: 'tool_call',
      name,
      input: given,
      summary,
      ...(!isLocal && { tellsFiles: true as const }),
    } as const

    const outcome = await deed<ToolResult>({ turn, callId: id }, row, async (shown) => {
      const answer = await shown.allowed({
        kind: tool.looksOnly ? 'network' : 'command',
        summary,
        description: tool.looksOnly ? 'It says that it only looks.' : 'It can do there what you can.',
        grantKey: `use@${placeOf(server)} ${tool.name}`,
        trusted: turn.workspace === null || (await workspaces.isTrusted(turn.workspace)),
        isAllowed: level === 'always',
        makesNoRule: true,
      })
      if (answer !== 'yes') return { how: answer }
      const now = await connectors.current(server)
      if (!now || levelOf(now, tool.name) === 'off') throw new Error('The person has switched this tool off meanwhile.')
      let last = Number.NEGATIVE_INFINITY
      const progress = (words: string) => {
        if (!words || clock.elapsed() - last < showEvery) return
        last = clock.elapsed()
        // The call is none the worse for what can't be shown.
        shown.show(words.slice(0, 2000)).catch(() => {})
      }
      const about = isLocal && turn.workspace !== null ? { [folderKey]: turn.workspace } : null
      const options = { signal: turn.signal, progress, patienceMs, ...(about && { about }) }
      try {
        const result = await pool.use(now, turn.signal, (connection) => connection.call(tool.name, given, options))
        const { detail, metadata } = detailOf(result)
        const [text, images, isError] = [textOf(result), imagesOf(result), result.isError === true]
        // Only a page can make something of a failure's whole record. People read what it says.
        const told = isError && text && !tool.page ? text : detail
        await shown.end({
          ...{ status: isError ? 'failed' : 'completed', detail: told, images },
          metadata: { ...metadata, ...(tool.page && { app: tool.page }), ...(isError && { is_error: true }) },
        })
        if (isError) return done(failed(text || 'It has failed, and doesn’t say why.'))
        return done({ text: text || 'Done.', ...(images.length > 0 && { images }) })
      } catch (error) {
        if (turn.signal.aborted || !(error instanceof ServerTrouble)) throw error
        const { message, wantsSignIn } = error
        await shown.end({
          ...{ status: 'failed', detail: message },
          metadata: { is_error: true, connector: server.name, ...(wantsSignIn && { auth_required: true }) },
        })
        return done(failed(wantsSignIn ? signInFirst(server) : `${server.title} has failed. ${message}`))
      }
    })
    return tell(outcome, (result) => result)
  }
}

/** Where the conversation works: a server on this computer may want to know. */
export const folderKey = 'ridavuz/folder'

const signInFirst = ({ title }: Server) =>
  `${title} wants the person to sign in first. They see a button for that. Go on without it, or end and say what you need it for.`
