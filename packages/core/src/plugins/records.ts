/** A plugin's interface in a frame: what the Engine says of it, what the page gets, and the routes it calls. */
import { text } from '#core/records/fields.ts'
import { RequestMethod } from '#core/records/requests.ts'
import { z } from '#core/schema.ts'
import { BMH_SLOT_PATTERN, PLUGIN_SLOTS, type PluginSlot } from './slots.ts'

/** Where the plugin came from, its folder's mark, its name. */
export const PluginId = z.string().regex(/^(?:builtin|user|workspace)\/[0-9a-f]{12}\/[a-z0-9][a-z0-9_.-]{0,63}$/)

export const Slot = z.enum(PLUGIN_SLOTS)
export const BmhSlotName = z.string().regex(BMH_SLOT_PATTERN)

/** The host's leave for one frame to load one interface. */
export const GrantId = z.string().regex(/^[0-9a-f]{64}$/)

const Version = text(1, 128)

/** With an interface that was written for the bmh harness. */
export const BmhClientBridge = z.looseObject({
  kind: z.literal('bmh-client'),
  bmh_version: Version,
  rivoda_version: Version.optional(),
  compatibility_digest: Version.optional(),
  declared_range: Version.optional(),
  matched_version: Version.optional(),
  admission: z.enum(['peerDependencies', 'engines.bmh', 'undeclared']).optional(),
})
export type BmhClientBridge = z.infer<typeof BmhClientBridge>

/** The Engine's answer about an interface. */
export const PluginUiDescriptor = z.looseObject({
  slot: Slot,
  bmh_slot: BmhSlotName.optional(),
  bridge: BmhClientBridge.optional(),
  base: text(0, 2048),
  /** The first document, below the base. */
  entry: text(0, 512),
  /** An entity tag with its quotes. Engines that are too old for frames leave it out. */
  revision: z.string().regex(/^"[\x21\x23-\x7e]{1,256}"$/),
})
export type PluginUiDescriptor = z.infer<typeof PluginUiDescriptor>

export interface PluginUiMount {
  /** The grant. */
  id: string
  slot: PluginSlot
  base: string
  entry: string
  bmhSlot?: string
  bridge?: BmhClientBridge
}

export type PreparedPluginUi =
  | { kind: 'ready'; mount: PluginUiMount }
  /** The plugin shows nothing in this slot. */
  | { kind: 'absent'; detail?: string }
  | {
      kind: 'unavailable'
      reason:
        | 'no_route'
        | 'retired'
        | 'not_converted'
        | 'seat_unsupported'
        | 'bmh_slot_required'
        | 'upgrade'
        | 'invalid'
        | 'unsupported_endpoint'
        | 'timeout'
        | 'unavailable'
      detail?: string
    }

/** What keeps a plugin's service from working. */
export type PluginServiceTrouble = 'failed' | 'faulted' | 'disabled' | 'revoked' | 'workspace_conflict'

export const PluginRouteRequest = z.strictObject({
  path: text(1, 2048),
  method: RequestMethod,
  headers: z.record(text(1, 128), text(0, 4096)).optional(),
  body: text(0, 4_194_304).optional(),
})
export type PluginRouteRequest = z.infer<typeof PluginRouteRequest>

export interface PluginRouteAnswer {
  ok: boolean
  status: number
  statusText: string
  /** By their names in lower case. */
  headers: Record<string, string>
  body: string
  /** Only when the host itself refused. */
  error?: string
}
