import { isRecord } from '#core/records/open.ts'
import { useKeptText } from './useKeptText.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import type { OperationKey } from '#renderer/foundation/thread/types.ts'

function readSent(text: string): Record<string, unknown> {
  try {
    const sent: unknown = JSON.parse(text)
    return isRecord(sent) ? sent : {}
  } catch {
    return {}
  }
}

/**
 * An answer can be lost, and the person asks again. As long as they ask for the same, the same goes out under the same key,
 * and is done only once. `finish` once it has arrived.
 */
export function useSameRequest(field: string) {
  const sent = useKeptText(`${field} sent`)
  return {
    prepare<Body extends object>(asked: unknown, make: () => Body, isGood: (body: Body) => boolean = () => true) {
      const as = JSON.stringify(asked)
      const last = readSent(sent.text)
      if (sent.key && last.as === as && isGood(last.body as Body)) return { body: last.body as Body, key: sent.key }
      const [body, key]: [Body, OperationKey] = [make(), newOperationKey()]
      sent.write(JSON.stringify({ as, body }))
      sent.send(key)
      return { body, key }
    },
    finish: () => sent.write(''),
  }
}
