/** Signing in to providers and tool servers, their tokens, and what other programs on this computer already have. */
import { z } from '#core/schema.ts'
import { Sha256, text, Uuid } from './fields.ts'

const Step = z.enum(['start', 'status', 'cancel'])

export const ProviderSignInCommand = z.union([
  Step,
  z.strictObject({
    command: Step,
    /** Made by the page for one sign-in. */
    flow: Uuid,
    expectedWorkspace: text(0, 32_768).nullable().optional(),
  }),
])
export type ProviderSignInCommand = z.infer<typeof ProviderSignInCommand>

export const McpSignInCommand = z.strictObject({
  command: Step,
  server: z
    .string()
    .regex(/^[A-Za-z0-9_][A-Za-z0-9_.:-]{0,199}$/)
    .optional(),
})
export type McpSignInCommand = z.infer<typeof McpSignInCommand>

export type SignInFlowState =
  | { state: 'idle' | 'connected' | 'failed' }
  /** The page to sign in at, once the program has named it. */
  | { state: 'waiting'; url: string | null }

export const ConnectorTokenCommand = z.strictObject({
  command: z.enum(['set', 'clear', 'has', 'unlock']),
  server: z.string().regex(/^[A-Za-z0-9_][A-Za-z0-9_.-]{0,63}$/),
  token: text(1, 4096).optional(),
})
export type ConnectorTokenCommand = z.infer<typeof ConnectorTokenCommand>

export interface ConnectorTokenAnswer {
  ok: boolean
  saved: boolean
  /** The tokens were not read in this run yet. */
  locked: boolean
  /** What happened to the running Engines. */
  applied: 'none' | 'now' | 'later'
}

/** A file of plugins that another agent program keeps. */
export interface PluginCatalog {
  host: string
  name: string
  path: string
}

export const ExternalSetupsCommand = z.discriminatedUnion('command', [
  z.strictObject({ command: z.literal('scan') }),
  /** Asks for a file. */
  z.strictObject({ command: z.literal('choose') }),
  z.strictObject({
    command: z.literal('add'),
    source: z.string().regex(/^[a-z0-9:_-]{1,128}$/),
    name: text(1, 256),
    /** Of the file as the page saw it. */
    hash: Sha256,
  }),
])
export type ExternalSetupsCommand = z.infer<typeof ExternalSetupsCommand>

export interface SetupNote {
  code: string
  detail: string[]
}

/** A tool server in another program's settings. */
export interface SetupServerView {
  name: string
  saveAs: string | null
  kind: 'command' | 'http' | 'sse' | null
  target: string
  state: 'ready' | 'attention' | 'unsupported' | 'present'
  /** The name under which the Engine has it already. */
  presentAs: string | null
  notes: SetupNote[]
}

export interface SetupSourceView {
  id: string
  /** The program's name; empty for a file that the person chose. */
  app: string
  scope: 'user' | 'project' | 'file'
  path: string
  hash: string
  problem: 'invalid' | 'unreadable' | 'too_large' | null
  servers: SetupServerView[]
}

/** 'scan' and 'choose' answer sources, 'add' what was added. */
export type ExternalSetupsAnswer =
  | { ok: true; engine: boolean; sources: SetupSourceView[] }
  | { ok: true; added: { name: string; savedAs: string; notes: SetupNote[] } }
  | {
      ok: false
      problem: 'cancelled' | 'changed' | 'engine' | 'conflict' | 'refused' | 'not_saved'
      detail?: string
    }
