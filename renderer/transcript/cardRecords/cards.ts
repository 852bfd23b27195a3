/** What a tool's result can turn into for the person. Every text in here is free of secrets, and short. */
import { redactSecretsUpper } from '#core/secrets/redact.ts'
import type { VuzezColorway } from '#core/templates/template.ts'
import { firstOf } from '#renderer/foundation/thread/receiptsText.ts'

export type VuzezCardRecord = ConnectionCard | MaintenanceCard | MarkdownCard | ChannelCard | ProposalCard

export interface ConnectionCard {
  kind: 'connection_required'
  connector: string
  scopes: string[]
  reason: string
  providerId?: string
  connected?: boolean
}

export interface MaintenanceCard {
  kind: 'maintenance_warning'
  /** It and the summary are empty where nobody says them. */
  environmentName: string
  missingTools: string[]
  staleLockfiles: string[]
  summary: string
  command?: string
  exitCode?: number
  output?: string
}

export interface MarkdownCard {
  kind: 'markdown_artifact'
  title: string
  path: string | null
  markdown: string
  wordCount: number
  /** `markdown` is only the beginning of the document: it must not be saved or copied as if it were all. */
  cut: boolean
}

export const CARD_CHANNELS = [
  'phone',
  'imessage',
  'wechat',
  'slack',
  'telegram',
  'discord',
  'github',
  'linear',
] as const
export const CHANNEL_STATUSES = ['connected', 'delivered', 'needs_auth', 'muted'] as const

export interface ChannelCard {
  kind: 'channel_status'
  channel: (typeof CARD_CHANNELS)[number]
  target: string
  status: (typeof CHANNEL_STATUSES)[number]
  detail: string | null
}

export interface ProposalCard {
  kind: 'vuzez_proposal'
  name: string
  purpose: string
  color: VuzezColorway
  suggestedAgent: string | null
  suggestedTriggers: string[]
  instructions?: string
}

/** Two cards with the same key say the same. */
export function vuzezCardKey(card: VuzezCardRecord): string {
  switch (card.kind) {
    case 'connection_required':
      return `conn:${card.connector.toLowerCase()}`
    case 'maintenance_warning':
      return `maint:${card.environmentName.toLowerCase()}:${card.command ?? ''}:${card.exitCode ?? ''}`
    case 'markdown_artifact':
      return `md:${(card.path ?? card.title).toLowerCase()}`
    case 'channel_status':
      return `chan:${card.channel}:${card.target.toLowerCase()}`
    case 'vuzez_proposal':
      return `prop:${card.name.toLowerCase()}`
  }
}

// Reading what a stranger wrote ------------------------------------------------------------------------------------------

export type Fields = Readonly<Record<string, unknown>>

/** The first of the values that is a text with something in it, trimmed; else the empty text. */
export const firstWritten = (...values: unknown[]): string =>
  values.map((value) => (typeof value === 'string' ? value.trim() : '')).find(Boolean) ?? ''

/** The first that is a text at all, even an empty one. */
export const firstText = (...values: unknown[]): string =>
  values.find((value) => typeof value === 'string')?.trim() ?? ''

/** Secrets go before the text is cut, so that no half of one stays. */
export const clean = (text: string, most: number) => firstOf(redactSecretsUpper(text), most)

export function cleanList(list: unknown, most: number): string[] {
  const entries = Array.isArray(list) ? list.map((entry) => firstWritten(entry)).filter(Boolean) : []
  return entries.slice(0, most).map((entry) => clean(entry, 160))
}

export function wholeNumber(value: unknown): number | undefined {
  if (typeof value === 'string') return /^-?\d+$/.test(value.trim()) ? Number(value) : undefined
  return Number.isInteger(value) ? (value as number) : undefined
}

export const lastSegment = (path: string) => path.split(/[/\\]/).at(-1) ?? ''

// Cards that are made from more than one source --------------------------------------------------------------------------

export function connectionCard(connector: string, providerId: string, reason: string, scopes: unknown): ConnectionCard {
  return {
    kind: 'connection_required',
    connector: clean(connector, 80),
    scopes: cleanList(scopes, 8),
    reason: clean(reason, 280),
    ...(providerId && { providerId: clean(providerId, 80) }),
  }
}

interface Maintenance {
  environment: string
  summary: string
  command: string
  exitCode: number | undefined
  output: string
}

/** `lists` is the record that may name missing tools and stale lock files. */
export function maintenanceCard(facts: Maintenance, lists: Fields): MaintenanceCard {
  const { environment, summary, command, exitCode, output } = facts
  return {
    kind: 'maintenance_warning',
    environmentName: clean(environment, 80),
    missingTools: cleanList(lists.missingTools ?? lists.missing_tools, 10),
    staleLockfiles: cleanList(lists.staleLockfiles ?? lists.stale_lockfiles, 10),
    summary: clean(summary, 320),
    ...(command && { command: clean(command, 240) }),
    ...(exitCode !== undefined && { exitCode }),
    ...(output && { output: clean(output, 6000) }),
  }
}

export function markdownCard(title: string, path: string, text: string, wordCount?: number): MarkdownCard {
  const whole = redactSecretsUpper(text)
  const markdown = firstOf(whole, 8000)
  return {
    kind: 'markdown_artifact',
    title: clean(title, 120),
    path: path ? clean(path, 200) : null,
    markdown,
    wordCount: wordCount ?? text.split(/\s+/).filter(Boolean).length,
    cut: markdown.length < whole.length,
  }
}

export const isMarkdownName = (name: string) => /\.(?:md|markdown|mdx)$/i.test(name)

/** Its first heading, else the name of its file. */
export function artifactTitleOf(text: string, path?: string | null): string {
  const heading = /^#{1,3} (.*)$/m.exec(text)?.[1]
  // Secrets first: without its underscores a token no longer looks like one.
  const title =
    heading &&
    redactSecretsUpper(heading)
      .replace(/[*_`~]/g, '')
      .trim()
  if (title) return firstOf(title, 120)
  return path ? lastSegment(path) || 'Artifact.md' : 'Document.md'
}
