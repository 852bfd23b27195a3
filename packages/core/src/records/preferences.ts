/** Choices that the host keeps in files of its own. Each record is the whole file, and the answer to the page. */
import { z } from '#core/schema.ts'
import { text } from './fields.ts'

export const AppPrefs = z.strictObject({
  /** Closing the last window keeps the application in the tray. */
  keepInTray: z.boolean(),
  /** The host may look up the person's account at the code host. */
  ghAccountLookup: z.boolean(),
})
export type AppPrefs = z.infer<typeof AppPrefs>
export const AppPrefsPatch = AppPrefs.partial()
export type AppPrefsPatch = z.infer<typeof AppPrefsPatch>

export const NotificationPrefs = z.strictObject({
  needsYou: z.boolean(),
  finished: z.boolean(),
  failed: z.boolean(),
  finishedSound: z.boolean(),
})
export type NotificationPrefs = z.infer<typeof NotificationPrefs>
export const NotificationPrefsPatch = NotificationPrefs.partial()
export type NotificationPrefsPatch = z.infer<typeof NotificationPrefsPatch>

export const KeepAwakePrefs = z.strictObject({
  /** The computer stays awake while Engines work … */
  on: z.boolean(),
  /** … on battery too. */
  battery: z.boolean(),
})
export type KeepAwakePrefs = z.infer<typeof KeepAwakePrefs>

/** The person's own keys, by action. An action that is missing keeps its usual keys; an empty list leaves it none. */
export const ShortcutBindings = z.record(z.string().regex(/^[a-z][a-z0-9_.]{0,63}$/), z.array(text(1, 64)))
export type ShortcutBindings = z.infer<typeof ShortcutBindings>

export interface UsageReportingState {
  on: boolean
  /** What happened to the running Engines: they restarted, or will once their work is done. */
  applied: 'none' | 'now' | 'later'
  /** The environment variable that forbids reporting. */
  forcedOffByEnv: string | null
  /** After a change: whether the account knows of it. */
  account?: 'synced' | 'failed' | 'signed_out'
}
