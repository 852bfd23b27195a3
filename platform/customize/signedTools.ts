/** Tools of a service that the person has signed in to. The agent asks for them here, and never learns the key. */
import type { Client } from '@modelcontextprotocol/client'
import type { Usable } from './connections.ts'
import { type ToolServer, withServer } from './serverTools.ts'
import { type Tools, words } from './toolServer.ts'

const patienceMs = 120_000

export function signedTools({ tools }: Usable, server: ToolServer): Tools {
  const ask = <Result>(act: (client: Client) => Promise<Result>) => withServer(server, patienceMs, act)
  return {
    list: () => ask(async (client) => (await client.listTools()).tools.filter(({ name }) => tools.includes(name))),
    call(name, input) {
      if (!tools.includes(name)) return words('There is no such tool.', true)
      const asked = { name, arguments: (input ?? {}) as Record<string, unknown> }
      return ask((client) => client.callTool(asked, { timeout: patienceMs }))
    },
  }
}
