/** What other programs on this computer have set up, as the host has found it. */
import type { ExternalSetupsAnswer, SetupServerView, SetupSourceView } from '#core/records/connectors.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'

/** How far taking over a server has come. */
export type ExternalImportStep =
  | { step: 'adding' }
  /** `follow`: whether it can be tried, or lacks something first. */
  | { step: 'added'; savedAs: string; follow: 'check' | 'open' }
  | { step: 'checking'; savedAs: string }
  | { step: 'working'; savedAs: string; tools: number }
  | { step: 'failed'; savedAs: string; detail: string | null }

export interface SetupRow {
  source: SetupSourceView
  server: SetupServerView
}

/**
 * The source's id is part of the key, so servers of the same name in two sources keep separate
 * steps. `files` in source `One` gives `One\nfiles`.
 */
export const setupRowKey = ({ source, server }: SetupRow): string => `${source.id}\n${server.name}`

/** Two programs with the same server have the same key. */
export const setupTargetKey = ({ kind, target }: SetupServerView): string | null =>
  kind && target.trim() ? `${kind}:${target.trim()}` : null

export const sourceLabel = ({ app, path }: SetupSourceView): string => app || path

export interface SetupsSummary {
  total: number
  ready: number
  attention: number
  present: number
  /** They get another name here. */
  renamed: number
  unsupported: number
  /** Who has it, for each server that several have. */
  duplicateSourcesByTarget: ReadonlyMap<string, readonly string[]>
}

/**
 * For a server that is present or unsupported nothing will be saved, so a differing `saveAs`
 * doesn't count there.
 */
export const isRenamed = ({ state, saveAs, name }: SetupServerView): boolean =>
  (state === 'ready' || state === 'attention') && saveAs !== null && saveAs !== name

export function summarizeExternalSetups(sources: readonly SetupSourceView[]): SetupsSummary {
  const servers = sources.flatMap((source) => source.servers)
  const count = (state: SetupServerView['state']) => servers.filter((server) => server.state === state).length
  const [ready, attention, present] = [count('ready'), count('attention'), count('present')]
  // The inner map goes by source id, so a source that lists the same target twice counts as one
  // holder and isn't reported as a duplicate of itself.
  const holders = new Map<string, Map<string, string>>()
  for (const source of sources) {
    for (const server of source.servers) {
      const key = setupTargetKey(server)
      // `Map.set` returns the map, so this line makes the inner map at first sight and fills it in
      // one go. Servers without a key are never compared.
      if (key) holders.set(key, (holders.get(key) ?? new Map()).set(source.id, sourceLabel(source)))
    }
  }
  // `unsupported` is what remains after the three counted states, so any state besides those falls
  // under it and the four always add up to `total`.
  return {
    ...{ total: servers.length, ready, attention, present },
    renamed: servers.filter(isRenamed).length,
    unsupported: servers.length - ready - attention - present,
    duplicateSourcesByTarget: new Map(
      [...holders].filter(([, by]) => by.size > 1).map(([key, by]) => [key, [...by.values()]]),
    ),
  }
}

/**
 * Made for comparing, not for opening files. `C:\Users\A\` becomes `c:/users/a`. Only paths with a
 * drive letter lose their capitals; `/home/A` and `/home/a` stay two different files.
 */
export function normalizeSourcePath(path: string): string {
  const plain = path.replaceAll('\\', '/').replace(/\/+$/, '')
  return /^[a-z]:/i.test(plain) ? plain.toLowerCase() : plain
}

const hasPathOf = (sources: readonly SetupSourceView[], { path }: SetupSourceView) =>
  sources.some((one) => normalizeSourcePath(one.path) === normalizeSourcePath(path))

/** A chosen file goes before the others, unless they have it. */
export const shownSources = (
  chosen: readonly SetupSourceView[],
  scanned: readonly SetupSourceView[],
): SetupSourceView[] => [...chosen.filter((source) => !hasPathOf(scanned, source)), ...scanned]

/**
 * The newest choice goes first. A file chosen again replaces its earlier reading, since the old
 * entry with the same path is dropped.
 */
export const withChosen = (before: readonly SetupSourceView[], now: readonly SetupSourceView[]): SetupSourceView[] => [
  ...now,
  ...before.filter((source) => !hasPathOf(now, source)),
]

/** All that can be added without a question, each target once. */
export function readyRows(
  sources: readonly SetupSourceView[],
  steps: ReadonlyMap<string, ExternalImportStep>,
): SetupRow[] {
  // Shared by all sources, so a target taken from the first one is skipped in those after it. The
  // order of `sources` thus decides whose name is used.
  const seen = new Set<string>()
  return sources.flatMap((source) =>
    source.servers.flatMap((server) => {
      const row = { source, server }
      const step = steps.get(setupRowKey(row))
      const target = setupTargetKey(server)
      // Servers without a target can't be compared, so none of them is skipped as a duplicate.
      if (server.state !== 'ready' || (step && step.step !== 'failed') || (target && seen.has(target))) return []
      // Marked only when the row is taken. A row passed over for its state doesn't stop a later
      // ready one with the same target.
      if (target) seen.add(target)
      return [row]
    }),
  )
}

type Refusal = Extract<ExternalSetupsAnswer, { ok: false }>['problem']

const EXTERNAL_ADD_PROBLEMS: Partial<Record<Refusal, TextKey>> = {
  engine: 'connectors.blocked',
  changed: 'connectors.import.changed',
  conflict: 'connectors.import.conflict',
  refused: 'connectors.import.refused',
}

/**
 * No problem given and a problem without an entry both end in the general text that it wasn't
 * saved.
 */
export const addProblemKey = (problem: Refusal | undefined): TextKey =>
  (problem && EXTERNAL_ADD_PROBLEMS[problem]) ?? 'connectors.not_saved'
