/** Reads what a plugin's frame says. It can say anything. */
import {
  type FromPluginFrame,
  isPluginSettings,
  isPluginSettingsKey,
  PLUGIN_SETTINGS_MAX_KEYS,
  type PluginSettings,
} from '#core/plugins/messages.ts'
import { PluginRouteRequest } from '#core/plugins/records.ts'
import { PLUGIN_SLOTS } from '#core/plugins/slots.ts'
import { late, z } from '#core/schema.ts'

/** The plugin waits for an answer to what can't be passed on too. */
interface UnfitRequest {
  type: 'unfit-request'
  id: string
}

const Message = late(() => {
  const words = (most: number) => z.string().transform((text) => text.trim().slice(0, most))
  const id = z.string().trim().min(1).max(128)
  const action = { type: z.literal('ridavuz:plugin-action') }
  const request = { type: z.literal('ridavuz:plugin-route-request'), id }
  return z.union([
    z.object({ type: z.literal('ridavuz:plugin-ready'), slot: z.enum(PLUGIN_SLOTS) }),
    z.object({ type: z.literal('ridavuz:plugin-height'), height: z.number() }),
    z.object({ type: z.literal('ridavuz:plugin-error'), message: words(320) }),
    z.object({ ...request, ...PluginRouteRequest.shape }),
    z.object(request).transform(({ id }): UnfitRequest => ({ type: 'unfit-request', id })),
    z.object({
      ...action,
      kind: z.literal('notify'),
      level: z.enum(['info', 'success', 'warning', 'error']).catch('info'),
      title: words(200).refine(Boolean),
      message: words(512).optional(),
    }),
    z.object({
      ...action,
      kind: z.literal('command'),
      command: id,
      args: z
        .array(z.unknown())
        .transform((args) => args.slice(0, 8))
        .optional(),
    }),
    z.object({ ...action, kind: z.literal('panel-select'), id }),
    z.object({
      ...action,
      kind: z.literal('settings-save'),
      value: z.custom<PluginSettings>(isPluginSettings),
      // What was there can all be gone, and as much be new.
      changed: z.array(z.custom<string>(isPluginSettingsKey)).max(2 * PLUGIN_SETTINGS_MAX_KEYS),
    }),
  ])
})

/** Null for what is no message of ours. */
export const readFrameMessage = (value: unknown): FromPluginFrame | UnfitRequest | null =>
  Message.safeParse(value).data ?? null
