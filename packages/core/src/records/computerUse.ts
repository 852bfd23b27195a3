/** The agent at this computer's own screen, mouse and keyboard. */
import { z } from '#core/schema.ts'

export const ComputerUseControl = z.enum(['pause', 'resume', 'stop', 'revoke'])
export type ComputerUseControl = z.infer<typeof ComputerUseControl>

export const ComputerUsePermission = z.enum(['accessibility', 'screen-recording'])
export type ComputerUsePermission = z.infer<typeof ComputerUsePermission>

const Granted = z.enum(['granted', 'denied', 'unknown', 'not-applicable'])

/** A request of the agent that waits for the person's answer. */
export const PendingConsent = z.strictObject({
  id: z.string(),
  expiresAt: z.number(),
  headline: z.string(),
  reason: z.string(),
  lines: z.array(z.string()),
})
export type PendingConsent = z.infer<typeof PendingConsent>

export const ComputerUseState = z.strictObject({
  platform: z.enum(['darwin', 'win32', 'linux', 'other']),
  available: z.boolean(),
  enabled: z.boolean(),
  running: z.boolean(),
  mode: z.enum(['off', 'ready', 'paused', 'stopped']),
  cleanupPending: z.boolean(),
  permissions: z.strictObject({ accessibility: Granted, screenRecording: Granted }),
  checks: z.array(
    z.strictObject({
      id: z.string(),
      status: z.enum(['ready', 'missing', 'optional']),
      /** Why, where the name of what is missing doesn't say it. */
      detail: z.enum(['wayland', 'no_display', 'no_inspector']).nullable().optional(),
    }),
  ),
  sessions: z.array(
    z.strictObject({
      sessionId: z.string(),
      target: z.string().nullable(),
      mode: z.string().nullable(),
      action: z.string().nullable(),
    }),
  ),
  pendingConsent: PendingConsent.nullable(),
  error: z.string().nullable(),
})
export type ComputerUseState = z.infer<typeof ComputerUseState>
