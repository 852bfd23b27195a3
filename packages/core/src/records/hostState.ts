/** What a window's page knows of its host. */
import { z } from '#core/schema.ts'
import { count, SafeId, text, Uuid } from './fields.ts'

export const EngineView = z.strictObject({
  state: z.enum(['starting', 'ready', 'reconnecting', 'unavailable', 'stopped']),
  /** Where the Engine came from; null until there was one. */
  source: z.enum(['launched', 'adopted', 'attached', 'replay']).nullable(),
  commit: z.string().nullable(),
  version: z.string().nullable(),
  /** A sentence for the person, in their language. */
  message: z.string().nullable(),
  /** The folder is to blame: it is gone, it is no folder, or another Engine works in it. */
  folder: z.boolean().optional(),
  /** The settings file that the Engine could not read. */
  settingsFile: z.string().optional(),
  /** Another text after each change of the settings file that the Engine has read. */
  settings: z.string().optional(),
  /** Another text after each change of what runs by itself. */
  schedule: z.string().optional(),
  /** The conversation that was begun last, be it by another program. */
  newestThread: z.string().optional(),
})
export type EngineView = z.infer<typeof EngineView>

export const AccountPerson = z.strictObject({
  id: SafeId,
  name: text(1, 120),
  initials: text(0, 3),
  org: text(0, 120).optional(),
})
export type AccountPerson = z.infer<typeof AccountPerson>

export const UpdateState = z.strictObject({
  phase: z.enum(['idle', 'checking', 'available', 'downloading', 'ready', 'waiting', 'installing', 'error']),
  /** The version on offer. */
  version: text(0, 64).nullable(),
  /** The version that runs. */
  current: text(0, 64),
  percent: count(0, 100).nullable(),
  channel: z.enum(['stable', 'beta']),
  problem: z.enum(['check', 'unpublished', 'download', 'mismatch', 'space', 'install']).nullable(),
  /** While it waits: the commands that still run, if there is nothing else to wait for. */
  commands: z.array(z.string()).optional(),
  /** The channel was asked, and has nothing newer. */
  latest: z.boolean().optional(),
})
export type UpdateState = z.infer<typeof UpdateState>

export const HostState = z.strictObject({
  /** The host runs on a recorded Engine. */
  replay: z.boolean(),
  engine: EngineView,
  account: z.strictObject({
    signedIn: z.boolean(),
    /** Stays through a moment in which the account can't be read; null once it is known that nobody is signed in. */
    person: AccountPerson.nullable(),
    /** Another one for each person, Engine and sign-in. Never keep it: a restart makes it anew. */
    incarnation: Uuid.nullable().optional(),
    message: z.string().nullable().optional(),
    expired: z.boolean().optional(),
  }),
  /** Rises by one with every state that the host makes for this window. */
  stateRevision: z.int().min(0).optional(),
  workspace: z.string().nullable(),
  /** The window shows the scratch folder. */
  homeFolder: z.boolean().optional(),
  scratchFolder: z.string().optional(),
  homeDir: z.string().optional(),
  /** Another build of the Engine answers than when the page loaded. */
  updatedEngine: z.boolean(),
  /** There is one to sign in at. That never changes while the host runs. */
  platform: z.boolean().optional(),
  /** Null where the application doesn't update itself. */
  update: UpdateState.nullable().optional(),
  lastRun: z.literal('unexpected').nullable().optional(),
  /** How many conversations could not be read. */
  unreadableSessions: z.int().min(1).optional(),
  disk: z.strictObject({ freeBytes: z.number().min(0) }).optional(),
  assistiveTech: z.boolean().optional(),
  /** The browser's companion is on this computer. */
  chromeCompanion: z.boolean().optional(),
})
export type HostState = z.infer<typeof HostState>
