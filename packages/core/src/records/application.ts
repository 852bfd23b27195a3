/** The application around the pages: itself, its updates, quitting, notifications. */
import { z } from '#core/schema.ts'
import { text } from './fields.ts'

export interface AppInfo {
  version: string
  packaged: boolean
  platform: 'darwin' | 'win32' | 'linux' | 'other'
  /** "owner/name" of the action by which repositories at the code host have their pull requests reviewed. */
  reviewAction?: string | undefined
  /** What leads to a missing one isn't offered. */
  addresses?: OutsideAddresses | undefined
}

/** Of services that belong to the program, or that it works with. */
export interface OutsideAddresses {
  /** The website of the public registry of tool servers. */
  registry?: string | undefined
  /** The domain that all shops are below. */
  shops?: string | undefined
  /** The application on the web. */
  web?: string | undefined
  /** The platform's own pages, on which people sign in. */
  account?: string | undefined
}

export const UpdateCommand = z.discriminatedUnion('op', [
  /** 'end_commands': a restart that waits for nothing but commands ends them. */
  z.strictObject({ op: z.enum(['check', 'download', 'restart', 'end_commands', 'cancel']) }),
  z.strictObject({ op: z.literal('channel'), channel: z.enum(['stable', 'beta']) }),
])
export type UpdateCommand = z.infer<typeof UpdateCommand>

/** What a page answers when the host wants to close it. */
export const DraftsStatus = z.strictObject({
  /** All drafts and queued messages are stored. */
  saved: z.boolean(),
  /** A message is being sent or waits to be. */
  active: z.boolean(),
})
export type DraftsStatus = z.infer<typeof DraftsStatus>

/** Something that may deserve a notification of the system; the host decides. */
export const DesktopNotice = z.strictObject({
  kind: z.enum(['needs_you', 'blocked', 'ready']),
  /** The same for the same event, so that it is told once. */
  key: text(1, 1024),
  title: text(1, 200),
  body: text(0, 300),
  /** Where a click leads; the page that sent it reads it again. */
  place: text(1, 512),
  threadId: text(1, 256).optional(),
  /** Left out, the kind decides. */
  sound: z.boolean().optional(),
})
export type DesktopNotice = z.infer<typeof DesktopNotice>

/** A program on this computer that can open a folder. */
export interface OpenInTarget {
  id: 'cursor' | 'vscode' | 'zed' | 'antigravity' | 'sublime' | 'ghostty' | 'iterm' | 'terminal' | 'file_manager'
  label: string
  kind: 'editor' | 'terminal' | 'files'
  available: boolean
}

export type OpenInOutcome =
  { ok: true } | { ok: false; reason: 'unknown_target' | 'refused' | 'unavailable' | 'failed' }
