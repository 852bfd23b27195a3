/** What the windows and their Engines were doing, a line for each. */
import type { Clock } from '#core/clock.ts'
import { ProviderList } from '#core/engine/providers.ts'
import { read } from '#core/records/open.ts'
import { discard, readBodyLimited } from '#main/engine/answer.ts'
import type { Fetch } from '#main/engine/handshake.ts'
import type { Redaction } from '#main/secrets/redaction.ts'
import type { WindowContext, WindowContexts } from '#main/windows/context.ts'

export interface WindowLinesNeeds {
  clock: Clock
  fetch: Fetch
  windowContexts: WindowContexts
  secrets: Pick<Redaction, 'shortenHomePath'>
}

const answerLimitMs = 1500
const none = ['  none']

export function createWindowLines({ clock, fetch, windowContexts, secrets }: WindowLinesNeeds) {
  const numbered = (lines: string[]) => (lines.length > 0 ? lines.map((line, at) => `  ${at + 1}. ${line}`) : none)

  function describeWindow({ window, folder, engine, updated }: WindowContext) {
    const { source, state, version, commit, message } = engine?.view ?? {}
    // Parts that aren't known are undefined or empty and drop out in the `filter` below, so no
    // separator is left without a text.
    const about = engine
      ? [source ?? 'no source yet', state, version, commit && `commit ${commit.slice(0, 12)}`, message]
      : ['no Engine']
    // A closed window whose renderer crashed gives `(closed, renderer gone)`; the first of these
    // is never missing.
    const flags = [
      window.closed ? 'closed' : window.visible ? 'visible' : 'hidden',
      window.page.crashed && 'renderer gone',
      updated && 'Engine changed since open',
    ]
    const place = folder === null ? 'no folder' : secrets.shortenHomePath(folder)
    return `${place} — Engine ${about.filter(Boolean).join(' · ')} (${flags.filter(Boolean).join(', ')})`
  }

  async function describeModel({ engine }: WindowContext) {
    const connection = engine?.connection()
    if (!connection) return 'no Engine'
    const late = new AbortController()
    // One limit of 1.5 seconds for the answer and its body together, since the signal covers both.
    // The standard `fetch` rejects with the reason given here, so the line reads `not read
    // (TimeoutError)`.
    const cancel = clock.after(answerLimitMs, () => late.abort(new DOMException('no answer', 'TimeoutError')))
    try {
      const answer = await fetch(new URL('/v1/providers', connection.endpoint), {
        headers: { authorization: `Bearer ${connection.token}`, accept: 'application/json' },
        redirect: 'error',
        signal: late.signal,
      })
      if (answer.ok) return describeProviders(JSON.parse(await readBodyLimited(answer, 4 * 1024 * 1024)))
      await discard(answer)
      return `not read (HTTP ${answer.status})`
    } catch (error) {
      // Only the error's name goes into the line. Its message could hold pieces of the answer, as
      // those of `JSON.parse` do.
      return `not read (${error instanceof Error ? error.name : 'error'})`
    } finally {
      // Runs after each way out, so that no timer stays behind for a question that is over.
      cancel()
    }
  }

  return {
    describeWindows: () => numbered([...windowContexts.values()].map(describeWindow)),
    /** The model that each window's Engine takes by itself. */
    describeWindowModels: async () => numbered(await Promise.all([...windowContexts.values()].map(describeModel))),
  }
}

function describeProviders(body: unknown) {
  // Where `read` gives nothing, the line becomes `provider unknown · default model not set`.
  const { current, current_provider_id: route, providers = [] } = read(ProviderList, body) ?? {}
  const kind = current || 'unknown'
  // The route is looked up first, under either of a provider's ids, and `current` only when that
  // finds none.
  const used =
    (route && providers.find(({ id, model_provider_id }) => id === route || model_provider_id === route)) ||
    providers.find(({ id }) => id === kind)
  const model = used?.default_model || 'not set'
  // The route is shown only where it differs: `current` a with route b gives `provider a (b)`.
  return `provider ${kind}${route && route !== kind ? ` (${route})` : ''} · default model ${model}`
}
