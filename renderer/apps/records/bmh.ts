/** Plugins that were made for the bmh harness, and what is left of them when the Engine has converted them. */
import type { PluginCandidate, PluginDetail, PluginRecord } from '#core/engine/plugins.ts'
import { isRecord, lenient, orElse, read, record, words, wordsOrEmpty, wordsOrNull } from '#core/records/open.ts'
import { late, type z } from '#core/schema.ts'
import { pluginReviewState } from './plugins.ts'

/**
 * A list of texts: an entry of another type is dropped, so ['a', 3] gives ['a'], and what can't be
 * read as a list becomes an empty one.
 */
const texts = late(() => orElse(lenient(words), []))

/**
 * The `requires_` flags are not part of this schema; `normalizeBmhPreview` takes them from the raw
 * record itself, where only a literal true counts.
 */
const Conversion = record(() => ({
  plugin_name: wordsOrNull,
  source_package: wordsOrNull,
  source_version: wordsOrNull,
  native_rows: texts,
  local_servers: texts,
  remote_servers: texts,
  skills: texts,
  network_hosts: texts,
  npm_dependencies: texts,
  diagnostics: texts,
  outcomes: orElse(
    lenient(
      record(() => ({
        ...{ row: wordsOrNull, package: wordsOrNull, layer: wordsOrNull },
        ...{ kind: wordsOrEmpty, outcome: wordsOrEmpty, reason: wordsOrEmpty },
      })),
    ),
    [],
  ),
}))

/**
 * What both ways to a preview give, from a sent conversion or from a review, so that
 * `bmhPreviewBands` needn't know which it was.
 */
export interface BmhImportPreview {
  install_source: string
  content_hash: string
  /**
   * Both names are plain strings here, because whoever builds a preview fills a missing one with
   * the plugin's own name.
   */
  conversion: Omit<z.infer<typeof Conversion>, 'plugin_name' | 'source_package'> & {
    plugin_name: string
    source_package: string
    requires_node: boolean
    requires_native: boolean
    requires_npm_install: boolean
  }
}

/**
 * One matching hint is enough. The name must begin with the prefix, so 'my-bmh-maps' fails that
 * test, while an id may have 'bmh-' anywhere. A plugin with native parts counts whatever it is
 * called.
 */
export function isBmhPlugin({ origin, name, id, author, description, inventory }: PluginRecord): boolean {
  // Null and undefined become an empty text, which matches none of the hints below.
  const plain = (text: string | null | undefined) => (text ?? '').trim().toLowerCase()
  return (
    /^bmh:|\/bmh\/|brellum-harness/.test(plain(origin)) ||
    /^(?:@brellum-ai\/)?bmh-/.test(plain(name)) ||
    plain(id).includes('bmh-') ||
    plain(author).includes('brellum harness') ||
    plain(description).startsWith('brellum harness') ||
    inventory.native > 0
  )
}

export type BmhCompatibility = 'unsupported' | 'partial' | 'native' | 'portable'

/**
 * The first match wins, from worst to best: a partial plugin with native parts is 'partial', not
 * 'native'. A single diagnostic of level 'warning' is enough for 'partial'.
 */
export function bmhCompatibility(plugin: PluginRecord): BmhCompatibility {
  if (pluginReviewState(plugin) === 'not_supported') return 'unsupported'
  const isPartial = plugin.compatibility === 'partial' || plugin.diagnostics.some(({ level }) => level === 'warning')
  return isPartial ? 'partial' : plugin.inventory.native > 0 ? 'native' : 'portable'
}

/**
 * A list under one of these keys, even an empty one, marks a record as a conversion. A key left
 * out here, such as `network_hosts`, is still read but proves nothing by itself.
 */
const marks = ['native_rows', 'local_servers', 'remote_servers', 'skills', 'outcomes'] as const

/** Of any record that may carry a conversion; null where there is none. What is missing in it counts as nothing. */
export function normalizeBmhPreview(
  raw: unknown,
  name: string,
  version: string | null | undefined,
  contentHash: string,
): BmhImportPreview | null {
  if (!isRecord(raw)) return null
  // The conversion may be nested or be the record itself. `install_source` and `content_hash` are
  // still read from the outer record, everything else from this one.
  const told = isRecord(raw.conversion) ? raw.conversion : raw
  // Without this test any object would pass as a conversion with nothing in it, since missing
  // lists are filled with empty ones.
  const isConversion = typeof told.plugin_name === 'string' || marks.some((key) => Array.isArray(told[key]))
  const conversion = isConversion ? read(Conversion, told) : null
  if (!conversion) return null
  return {
    install_source: typeof raw.install_source === 'string' ? raw.install_source : `bmh:${name}`,
    content_hash: typeof raw.content_hash === 'string' ? raw.content_hash : contentHash,
    conversion: {
      ...conversion,
      plugin_name: conversion.plugin_name ?? name,
      source_package: conversion.source_package ?? name,
      source_version: conversion.source_version ?? (version || null),
      requires_node: told.requires_node === true,
      requires_native: told.requires_native === true,
      requires_npm_install: told.requires_npm_install === true,
    },
  }
}

/** Fields that only Engines with such plugins send. */
const more = (value: object) => value as Readonly<Record<string, unknown>>

/**
 * The first of the three fields that is neither null nor undefined is taken. If that one turns out
 * to be no conversion, the answer is null and the later fields are not tried.
 */
export function candidateBmhPreview(candidate: PluginCandidate): BmhImportPreview | null {
  const { bmh_conversion, conversion, preview, content_hash: hash } = more(candidate)
  const { display_name, name, version } = candidate
  const raw = bmh_conversion ?? conversion ?? preview
  // A candidate may come without a hash; the preview then carries an empty one.
  return normalizeBmhPreview(raw, display_name || name, version, typeof hash === 'string' ? hash : '')
}

/** Where the Engine has kept no conversion, the review tells as much. */
export function pluginBmhPreview(detail: PluginDetail): BmhImportPreview | null {
  // A conversion that came with the detail wins. Only a bmh plugin without one gets a preview put
  // together from its review and inventory; another plugin gets null.
  const { name, display_name, version, content_hash: hash, origin, inventory, review, diagnostics } = detail
  const { bmh_conversion, conversion } = more(detail)
  // The plugin's own name, version and hash fill in what the conversion leaves out.
  const kept = normalizeBmhPreview(bmh_conversion ?? conversion, name, version, hash)
  if (kept || !isBmhPlugin(detail)) return kept
  // Splits the servers in two without losing one: whatever isn't 'remote', a missing kind
  // included, counts as local.
  const servers = (isRemote: boolean) =>
    review.mcp_servers.filter(({ kind }) => (kind === 'remote') === isRemote).map((server) => server.name)
  // The npm list is empty and the npm and node flags are false here, so this way leads only to
  // native and network requirements in `bmhPreviewBands`.
  return {
    install_source: origin.startsWith('bmh:') ? origin : `bmh:${name}`,
    content_hash: hash,
    conversion: {
      ...{ plugin_name: display_name || name, source_package: name, source_version: version || null },
      native_rows: inventory.native > 0 ? [`${inventory.native} native`] : [],
      ...{ local_servers: servers(false), remote_servers: servers(true) },
      skills: review.skills.map((skill) => skill.name),
      ...{ network_hosts: review.network_hosts, npm_dependencies: [] },
      ...{ requires_node: false, requires_npm_install: false },
      requires_native: inventory.native > 0 || review.capabilities.includes('native'),
      diagnostics: diagnostics.map(({ message }) => message).filter(Boolean),
      outcomes: review.unsupported_capabilities.map((row) => ({
        ...{ row, package: name, layer: null, kind: 'capability' },
        ...{ outcome: 'unsupported', reason: 'Not supported in Ridavuz' },
      })),
    },
  }
}

/**
 * Groups in `ready` are never empty, while a requirement may have no items: its kind alone then
 * says what is needed.
 */
export interface BmhBands {
  ready: {
    label: 'plugins.bmh_native' | 'customize.skills' | 'plugins.bmh.mcp_local' | 'plugins.bmh.mcp_remote'
    items: string[]
  }[]
  requirements: { kind: 'native' | 'npm' | 'node' | 'network'; items: string[] }[]
  skipped: { label: string; reason: string }[]
}

/**
 * Makes no change to the preview; the lists in the bands are the preview's own arrays, not copies,
 * so a caller must not alter them.
 */
export function bmhPreviewBands({ conversion }: BmhImportPreview): BmhBands {
  const {
    requires_native,
    requires_npm_install,
    requires_node,
    npm_dependencies: npm,
    network_hosts: hosts,
  } = conversion
  const ready: BmhBands['ready'] = [
    { label: 'plugins.bmh_native', items: conversion.native_rows },
    { label: 'customize.skills', items: conversion.skills },
    { label: 'plugins.bmh.mcp_local', items: conversion.local_servers },
    { label: 'plugins.bmh.mcp_remote', items: conversion.remote_servers },
  ]
  const requirements: BmhBands['requirements'] = []
  if (requires_native) requirements.push({ kind: 'native', items: [] })
  // npm covers node: with both flags set only 'npm' is listed. Dependencies ask for npm even when
  // the flag is false.
  if (requires_npm_install || npm.length > 0) requirements.push({ kind: 'npm', items: npm })
  else if (requires_node) requirements.push({ kind: 'node', items: [] })
  if (hosts.length > 0) requirements.push({ kind: 'network', items: hosts })

  // A Map keeps the order in which keys were first added, so the rows appear in the order of the
  // outcomes.
  const skipped = new Map<string, BmhBands['skipped'][number]>()
  for (const { row, package: name, layer, kind, outcome, reason } of conversion.outcomes) {
    // Only these two outcomes mean that something stays behind; a row such as 'converted' is
    // passed over.
    if (outcome !== 'skipped' && outcome !== 'unsupported') continue
    // The first non-empty of row, package and layer is joined with the kind: 'Before' and 'hook'
    // give 'Before · hook'. If all are empty, the outcome itself is the label, so no row goes
    // without one.
    const label = [row || name || layer, kind].filter(Boolean).join(' · ') || outcome
    // Rows that differ only in case or in blanks around the reason count as one, and the first is
    // kept. The \0 keeps label and reason apart, so two different pairs can't run together into
    // the same key.
    const key = `${label}\0${reason.trim()}`.toLowerCase()
    if (!skipped.has(key)) skipped.set(key, { label, reason: reason.trim() })
  }
  // Empty groups go only here, after the fixed order above has been set.
  return { ready: ready.filter(({ items }) => items.length > 0), requirements, skipped: [...skipped.values()] }
}
