/** Before somebody's words reach the agent of a cloud computer, it gets the connectors of their account, and no others. */
import { ask } from '#platform/computers/ask.ts'
import type { Machine } from '#platform/computers/machine.ts'
import type { Person } from '#platform/account/people.ts'
import { type Access, keyVariable } from './access.ts'
import { type App, isServedHere } from './apps.ts'
import type { Connections } from './connections.ts'
import { toolServerPath } from './toolServer.ts'

/**
 * Both what is sent to a computer and what it lists. `bearer_token_env_var` is the name of a
 * variable, never the key itself.
 */
interface Served {
  name: string
  url: string | null
  enabled_tools?: string[]
  bearer_token_env_var?: string
}

const path = '/v1/apps/mcp/servers'

export interface CloudConnectorsNeeds {
  apps: readonly App[]
  connections: Connections
  access: Access
  /** Of this platform. */
  origin(): string
}

/** Answers whether the words may go there now. */
export function createCloudConnectors({ apps, connections, access, origin }: CloudConnectorsNeeds) {
  return async function bringConnectors(machine: Machine, person: Person | null): Promise<boolean> {
    const usable = person ? connections.usableBy(person) : []
    // This comes before the computer is asked anything: even if a later step fails, its key no
    // longer stands for whoever spoke before. Null clears it.
    access.speaks(machine, person)
    const wanted = usable.map(({ app, tools: enabled_tools }): Served => {
      const { id: name } = app
      if (!isServedHere(app)) return { name, url: app.manifest.server!.url, enabled_tools }
      return { name, url: origin() + toolServerPath(name), enabled_tools, bearer_token_env_var: keyVariable(name) }
    })
    const list = await ask(machine, 'GET', path)
    // No answer or a 5xx keeps the words back. Any other answer whose body names no servers counts
    // as an empty list.
    if (!list || list.status >= 500) return false
    let { revision = '', servers = [] } = (list.body ?? {}) as { revision?: string; servers?: Served[] }
    // The tools are compared as joined text, so their order matters: `a,b` and `b,a` differ, and
    // the server is replaced.
    const isSame = (one: Served, other: Served) =>
      one.name === other.name && one.url === other.url && `${one.enabled_tools}` === `${other.enabled_tools}`
    // Each change names the revision that the one before it returned, so they have to run one
    // after another.
    const change = async (method: string, to: string, body?: object) => {
      const done = await ask(machine, method, to, body, revision)
      if (done?.status !== 200) return false
      revision = done.body.revision
      return true
    }
    // Those that the computer has from elsewhere are none of our business.
    const ours = servers.filter(({ name }) => apps.some(({ id }) => id === name))
    // Removal comes first because a server whose address or tools changed is added again under the
    // same name. If one can't be removed, the words don't go there.
    for (const server of ours.filter((one) => !wanted.some((other) => isSame(one, other))))
      if (!(await change('DELETE', `${path}/${server.name}`))) return false
    for (const server of wanted.filter((one) => !ours.some((other) => isSame(one, other))))
      await change('POST', path, { ...server, enabled: true })
    // A connector that couldn't be added doesn't hold the words back: the agent then has one too
    // few, not one too many.
    return true
  }
}
