/**
 * For whom the agent of a cloud computer uses what their account is connected to. It shows a key that its Engine was started
 * with: that stands in no file, and the Engine hands it to these tools alone.
 */
import { createHash, randomBytes } from 'node:crypto'
import type { Person } from '#platform/account/people.ts'
import type { Launch, Machine } from '#platform/computers/machine.ts'

/** The Engine makes the same name, and gives a connector no key but its own. */
export const keyVariable = (connector: string) =>
  `RIDAVUZ_MCP_TOKEN_${createHash('sha256').update(connector).digest('hex').slice(0, 12).toUpperCase()}`

export type Access = ReturnType<typeof createAccess>

/** `connectors`: those that show the key. */
export function createAccess(connectors: readonly string[]) {
  const keys = new Map<string, string>()
  const speaking = new Map<string, Person>()
  return {
    /** Gives each computer a key of its own. */
    handOut:
      (launch: Launch): Launch =>
      async (disk, variables) => {
        const key = randomBytes(32).toString('base64url')
        const own = Object.fromEntries(connectors.map((name) => [keyVariable(name), key]))
        const machine = await launch(disk, { ...variables, ...own })
        keys.set(machine.token, key)
        void machine.ended.then(() => {
          keys.delete(machine.token)
          speaking.delete(key)
        })
        return machine
      },
    /** Until somebody else speaks there. */
    speaks({ token }: Machine, person: Person | null) {
      const key = keys.get(token)
      if (key && person) speaking.set(key, person)
      else if (key) speaking.delete(key)
    },
    personOf: (key: string) => speaking.get(key) ?? null,
  }
}
