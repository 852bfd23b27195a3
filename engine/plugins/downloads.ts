/** What comes over the network: from hosts only that the person has allowed, over https, and not too much of it. */
import { problem } from '#engine/http/route.ts'
import { Refused } from './refused.ts'
import { largestPlugin } from './tree.ts'

export interface DownloadsNeeds {
  /** Those that the person has allowed. */
  hosts(): readonly string[]
  fetch?: typeof fetch
}

export type Downloads = ReturnType<typeof createDownloads>

const mostSteps = 5

export function createDownloads({ hosts, fetch: ask = (...given) => fetch(...given) }: DownloadsNeeds) {
  function check({ host, protocol }: URL) {
    if (protocol !== 'https:') throw new Refused(problem(400, 'insecure_address', `${host} is asked without https.`))
    if (hosts().includes(host)) return
    const message = `network access to '${host}' requires explicit approval`
    throw new Refused(problem(403, 'network_approval_required', message, { host }))
  }

  /** Asks for it wherever it leads, and answers where that is. The person is asked about each host on the way. */
  async function follow(from: URL, signal: AbortSignal): Promise<{ url: URL; answer: Response }> {
    let url = from
    for (let step = 0; step < mostSteps; step++) {
      check(url)
      const answer = await ask(url, { redirect: 'manual', signal })
      const next = answer.headers.get('location')
      if (answer.status >= 300 && answer.status < 400 && next) {
        await answer.body?.cancel()
        url = new URL(next, url)
        continue
      }
      return { url, answer }
    }
    throw new Error(`${from.host} leads from one address to the next`)
  }

  async function download(from: URL, signal: AbortSignal): Promise<Uint8Array> {
    const { url, answer } = await follow(from, signal)
    if (!answer.ok) throw new Error(`${url.host} answers ${answer.status}`)
    return readAll(answer)
  }

  return { follow, download }
}

async function readAll({ body }: Response): Promise<Uint8Array> {
  const parts: Uint8Array[] = []
  let size = 0
  for await (const part of body ?? []) {
    size += part.length
    if (size > largestPlugin) throw new Error('it is larger than 100 MB')
    parts.push(part)
  }
  return Buffer.concat(parts)
}
