/** A page wants to show a plugin's interface: the Engine says whether there is one, and where its files are. */
import { PluginUiDescriptor, type PluginUiMount, type PreparedPluginUi } from '#core/plugins/records.ts'
import type { PluginSlot } from '#core/plugins/slots.ts'
import { pluginHostUrl, resolvePluginEntryUrl } from '#core/plugins/urls.ts'
import { z } from '#core/schema.ts'
import { readBodyLimited } from '#main/engine/answer.ts'
import { appEntryUrl } from '#main/web/appProtocol.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { type Ask, TimeLimitError } from './ask.ts'
import type { Grants } from './grants.ts'

export interface PrepareNeeds {
  grants: Grants
  ask: Ask
  note(detail: string): void
}

type Unavailable = Extract<PreparedPluginUi, { kind: 'unavailable' }>

const limitMs = 10_000
/**
 * Caps the body of refusals as well as descriptors, because `read` runs before `ok` is looked at.
 */
const answerLimit = 65_536

export function createPrepare({ grants, ask, note }: PrepareNeeds) {
  return async function preparePluginUi(
    window: WindowContext,
    plugin: string,
    slot: PluginSlot,
    bmhSlot: string | undefined,
  ): Promise<PreparedPluginUi> {
    const tell = (why: string) => note(`prepare ${slot} (${plugin}): ${why}`)
    // `why` goes to the log alone, while the page gets only the reason. Without a `why`, the
    // reason is logged too.
    const refuse = (reason: Unavailable['reason'], why: string = reason): Unavailable => {
      tell(why)
      return { kind: 'unavailable', reason }
    }
    // A string here says why there is no grant. From this point a grant exists, and each way out
    // of the `try` below must either fill its `ui` or retire it.
    const grant = grants.createGrant(window)
    if (typeof grant === 'string') return refuse('unavailable', grant)

    // Encoding keeps a plugin's slashes inside one path segment: `user/x/board` becomes
    // `user%2Fx%2Fboard`. The query goes on a copy, since `readDescriptor` compares the files'
    // base with the bare path.
    const place = new URL(`/v1/apps/plugins/${encodeURIComponent(plugin)}/ui`, grant.endpoint)
    const url = new URL(place)
    url.searchParams.set('slot', slot)
    if (bmhSlot !== undefined) url.searchParams.set('bmh_slot', bmhSlot)
    const read = async (answer: Response) => [answer, parse(await readBodyLimited(answer, answerLimit))] as const
    try {
      const [{ ok, status }, body] = await ask(grant, url, { limitMs, read })
      if (!ok) {
        const { code, ...answer } = explainRefusal(status, body, slot)
        // An `absent` answer isn't logged. An empty code adds nothing, so the line reads `HTTP
        // 500` or `HTTP 404 (no_route)`.
        if (answer.kind === 'unavailable') tell(`HTTP ${status}${code && ` (${code})`}`)
        return answer
      }
      const descriptor = readDescriptor(body, place)
      if (typeof descriptor === 'string') return refuse(descriptor)
      const { base, entry, revision, bridge, bmh_slot } = descriptor
      // The Engine must answer for the slot it was asked about. Its `bmh_slot` is compared only if
      // the page named one; otherwise the Engine's own choice goes into the mount.
      if (descriptor.slot !== slot || (bmhSlot !== undefined && bmh_slot !== bmhSlot)) return refuse('invalid')
      const mount: PluginUiMount = {
        ...{ id: grant.id, slot, base, entry },
        ...(bmh_slot !== undefined && { bmhSlot: bmh_slot }),
        ...(bridge && { bridge }),
      }
      // Filling `ui` is what keeps the grant past the `finally`. `bindPluginUi` later needs it and
      // looks for a frame with exactly this `hostUrl`; the revision stays here and isn't part of
      // the mount.
      grant.ui = { mount, revision, hostUrl: pluginHostUrl(mount, appEntryUrl) }
      return { kind: 'ready', mount }
    } catch (error) {
      if (error instanceof TimeLimitError) return refuse('timeout')
      // If the grant went inactive during the wait, the failure is put down to that and not to the
      // Engine.
      return refuse(grants.isGrantActive(grant) ? 'unavailable' : 'retired')
    } finally {
      if (!grant.ui) grants.retireGrant(grant)
    }
  }
}

const EngineError = z.object({ error: z.object({ code: z.string().optional(), message: z.string().optional() }) })

const reasons = new Map<string | undefined, Unavailable['reason']>([
  ['plugin_ui_unsupported', 'not_converted'],
  ['plugin_ui_seat_unsupported', 'seat_unsupported'],
  ['plugin_ui_bmh_slot_required', 'bmh_slot_required'],
  ['plugin_ui_seat_unknown', 'upgrade'],
])

/** What it means that the Engine said no. The code is for the log. */
function explainRefusal(status: number, body: unknown, slot: PluginSlot): PreparedPluginUi & { code: string } {
  const refusal = EngineError.safeParse(body).data?.error
  // A 404 without the Engine's own error shape means that the route itself is unknown, not that
  // the plugin lacks an interface.
  if (status === 404 && !refusal) return { kind: 'unavailable', reason: 'no_route', code: 'no_route' }
  const { code = '', message = '' } = refusal ?? {}
  // Only where a plugin is set up does the person read what the Engine says about it.
  const isSetUp = slot === 'customize.plugins.detail'
  const detail = isSetUp ? message.trim().slice(0, 512) : ''
  // An empty detail spreads to nothing, so the answer then has no `detail` key at all.
  const told = detail && { detail }
  if (status === 404 && code === 'plugin_ui_not_declared') return { kind: 'absent', code, ...told }
  if (status === 404 && code === 'plugin_ui_seat_not_admitted') return { kind: 'absent', code }
  const isTooOld = status === 400 && !code && !isSetUp
  // Status 412 wins over any code, then the table decides. A 400 without a code gives `upgrade`,
  // but with a code that the table lacks, or in the set-up slot, it gives `unavailable`.
  const reason = status === 412 ? 'retired' : (reasons.get(code) ?? (isTooOld ? 'upgrade' : 'unavailable'))
  const isTold = reason === 'retired' || reason === 'not_converted'
  return { kind: 'unavailable', reason, code, ...(isTold && told) }
}

/** `place` is where the Engine was asked; the files must lie below it. */
function readDescriptor(body: unknown, place: URL): PluginUiDescriptor | Unavailable['reason'] {
  const old = PluginUiDescriptor.omit({ revision: true }).safeParse(body).data
  const base = old && resolvePluginEntryUrl(old.base, old.entry) && new URL(old.base)
  // For a plugin `x` the base must end in exactly `/v1/apps/plugins/x/ui/`, on the same scheme,
  // host and port. The last slash matters: relative addresses such as `../service` are resolved
  // against it.
  if (!base || base.origin !== place.origin || base.pathname !== `${place.pathname}/`) return 'invalid'
  // The policy of the page that holds the interface knows no other names for this computer.
  if (!['127.0.0.1', 'localhost'].includes(base.hostname)) return 'unsupported_endpoint'
  if (!('revision' in old)) return 'upgrade'
  return PluginUiDescriptor.safeParse(body).data ?? 'invalid'
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    // Text that isn't JSON fails the schemas instead of throwing, so the status still counts: a
    // 404 becomes `no_route`, a 200 becomes `invalid`.
    return undefined
  }
}
