/** The texts that some servers keep for whoever works with them: resources, and prompts. */
import { z } from '#core/schema.ts'
import { deed, done } from '#engine/tools/deeds/deed.ts'
import { defineTool, failed, tell } from '#engine/tools/model/define.ts'
import type { Tool } from '#engine/tools/tool.ts'
import type { CallNeeds } from './callTool.ts'
import type { Connection } from './connection.ts'
import { forModel, textOf, textOfPrompt } from './results.ts'
import { placeOf, type Server } from './roster.ts'

/**
 * One input shape serves both tools, so `arguments` is accepted for resources too, where nothing
 * reads it.
 */
const Asked = z.object({
  server: z.string(),
  name: z.string().optional().describe('Without it you get a list of what there is'),
  arguments: z.record(z.string(), z.string()).default({}),
})
type Asked = z.infer<typeof Asked>

/**
 * `what` does double duty: it picks the servers that offer such texts, and it is part of the key
 * under which a permission is kept.
 */
interface Kind {
  tool: string
  what: 'resources' | 'prompts'
  description: string
  read(connection: Connection, asked: Asked, signal: AbortSignal): Promise<string>
}

const kinds: readonly Kind[] = [
  {
    tool: 'mcp_read_resource',
    what: 'resources',
    description: 'Reads a resource of a connector, by its address.',
    async read(connection, { name }, signal) {
      // Each row of the list begins with the address, since that is what has to come back as
      // `name` to read the resource itself.
      if (name === undefined) {
        const all = await connection.resources(signal)
        return all.map(({ uri, title, name: own }) => `${uri} ${title ?? own}`).join('\n')
      }
      const { contents } = await connection.readResource(name, signal)
      // Wrapped as parts of a tool result, so that `textOf` can join and shorten them; one without
      // text becomes a note with its address.
      return textOf({ content: contents.map((resource) => ({ type: 'resource', resource })) })
    },
  },
  {
    tool: 'mcp_get_prompt',
    what: 'prompts',
    description: 'Reads instructions that a connector has for some task.',
    async read(connection, { name, arguments: given }, signal) {
      if (name !== undefined) return textOfPrompt(await connection.prompt(name, given, signal))
      const all = await connection.prompts(signal)
      return all.map(({ name: own, description = '' }) => `${own}: ${description}`).join('\n')
    },
  },
]

/** None where no server has such texts. */
export function readingTools(servers: readonly Server[], { connectors, workspaces }: CallNeeds): Tool[] {
  return kinds.flatMap(({ tool, what, description, read }) => {
    // This goes by what was learned when a server last connected, and starts none. One of which
    // nothing is known yet is left out.
    const some = servers.filter((server) => connectors.known.of(server)?.[what])
    if (!some.length) return []
    const names = some.map(({ name }) => name).join(', ')
    return defineTool({
      name: tool,
      description: `${description} These have some: ${names}.`,
      input: Asked,
      async run(asked, { turn, id }) {
        const server = some.find(({ name }) => name === asked.server)
        if (!server) return failed(`Only these have some: ${names}.`)
        const summary = `Read ${asked.name ?? `the list of ${what}`} of ${server.title}`
        const outcome = await deed(
          { turn, callId: id },
          { kind: 'tool_call', name: tool, input: asked, summary },
          async (row) => {
            // The key holds place and kind, as in `read@notes:1a2b3c4d prompts`: a grant for
            // prompts doesn't cover resources, nor a server of that name with another command,
            // arguments or address.
            const answer = await row.allowed({
              ...{ kind: 'network', summary, description: 'It only reads.', makesNoRule: true },
              grantKey: `read@${placeOf(server)} ${what}`,
              trusted: turn.workspace === null || (await workspaces.isTrusted(turn.workspace)),
            })
            if (answer !== 'yes') return { how: answer }
            // Looked up anew after the permission, because `server` dates from when the tools were
            // built and may have been switched off since.
            const now = await connectors.current(server)
            if (!now) throw new Error('The person has switched this connector off.')
            const { signal } = turn
            // The pool runs this a second time on a new connection if the server has forgotten the
            // old one, so `read` must bear repeating.
            const text = await connectors.pool.use(now, signal, (connection) => read(connection, asked, signal))
            await row.end({ status: 'completed', detail: text })
            return done(text)
          },
        )
        // Lists reach this point at full length and are shortened only here; one without entries
        // is an empty text, which the model gets as a sentence.
        return tell(outcome, (text) => forModel(text) || 'It is empty.')
      },
    })
  })
}
