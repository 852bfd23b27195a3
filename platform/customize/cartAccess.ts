/** For whom an agent prepares carts: it shows a key that its computer was started with, and that stands in no file. */
import { randomBytes } from 'node:crypto'
import type { Launch, Machine } from '#platform/computers/machine.ts'
import type { Connection } from './connections.ts'

/** The variable in which a computer finds its key. */
export const cartKeyVariable = 'ACCOUNT_CARTS_KEY'

export type CartAccess = ReturnType<typeof createCartAccess>

export function createCartAccess() {
  const keys = new Map<string, string>()
  const speaking = new Map<string, string>()
  return {
    /** Gives each computer a key of its own. */
    handOut:
      (launch: Launch): Launch =>
      async (disk, variables) => {
        const key = randomBytes(32).toString('base64url')
        const machine = await launch(disk, { ...variables, [cartKeyVariable]: key })
        keys.set(machine.token, key)
        void machine.ended.then(() => {
          keys.delete(machine.token)
          speaking.delete(key)
        })
        return machine
      },
    /** Until somebody else speaks there. Null for those who want no carts. */
    speaks({ token }: Machine, connection: Connection | null) {
      const key = keys.get(token)
      if (key && connection) speaking.set(key, connection.id)
      else if (key) speaking.delete(key)
    },
    connectionOf: (key: string) => speaking.get(key) ?? null,
  }
}
