/** Plugins: what is installed, what each brings and may, and the catalogs that offer more. */
import {
  count,
  flagOrFalse,
  lenient,
  listOfWords,
  orAbsent,
  orElse,
  orNull,
  record,
  someWords,
  words,
  wordsOrEmpty,
  wordsOrNull,
} from '#core/records/open.ts'
import { late, z } from '#core/schema.ts'
import type { Lines } from './line.ts'

/** Somebody with whom a service of the host is shared, or who withholds it. */
export const ServiceParty = record(() => ({ id: wordsOrEmpty, name: someWords }))
/**
 * The type after parsing, with fallbacks already filled in, as for the other inferred types here.
 */
export type ServiceParty = z.infer<typeof ServiceParty>
/**
 * One list schema for both directions, sharing and withholding. The fallback is an empty list, so
 * readers can loop over it without asking for null first.
 */
const parties = late(() => orElse(z.array(ServiceParty), []))

/**
 * `state` is an open word, so compare it with 'can_use' and take everything else as a no.
 * Comparing with 'not_offered' alone would let any other refusal pass as permission.
 */
const PluginHostService = record(() => ({
  service: someWords,
  /** 'can_use' when the plugin may. */
  state: orElse(words, 'not_offered'),
  withheld_by: parties,
}))

/**
 * Shared by the seven counters of `PluginInventory`: one that is left out counts as 0.
 */
const some = late(() => orElse(count, 0))
/**
 * The zeros for an inventory that is missing as a whole; `pluginFields` spreads them into its
 * fallback. A counter added to `PluginInventory` needs its zero here too, or the fallback lacks
 * that key.
 */
const nothing = { skills: 0, mcp_servers: 0, commands: 0, agents: 0, hooks: 0, lsp: 0, native: 0 }

/**
 * Here each counter falls back by itself: an inventory that says just `skills: 2` keeps the 2 and
 * has 0 for the other six. The fallback in `pluginFields` is for when there is no inventory at
 * all.
 */
export const PluginInventory = record(() => ({
  skills: some,
  mcp_servers: some,
  commands: some,
  agents: some,
  hooks: some,
  lsp: some,
  native: some,
  filesystem_roots: listOfWords,
  network_hosts: listOfWords,
  /** It changes how others are installed. */
  lifecycle_mutation: flagOrFalse,
}))
export type PluginInventory = z.infer<typeof PluginInventory>

/**
 * Without a level it counts as a warning, so an incomplete diagnostic doesn't by itself make the
 * plugin unsupported.
 */
const PluginDiagnostic = record(() => ({
  /** 'error' makes the plugin unsupported. */
  level: orElse(words, 'warning'),
  code: wordsOrEmpty,
  message: wordsOrEmpty,
}))

/**
 * A function rather than an object, because `record` takes one and `PluginDetail` spreads its
 * result among fields of its own. A field added here therefore appears both in the list and in the
 * detail. `id` and `name` have no fallback. Where `state`, `enabled`, `trust_status` or `active`
 * is missing, the plugin reads as disabled, not reviewed and not active.
 */
const pluginFields = () => ({
  /** Of a folder; `name` is what routes take. */
  id: words,
  name: someWords,
  display_name: wordsOrNull,
  author: wordsOrNull,
  version: wordsOrEmpty,
  description: wordsOrNull,
  scope: orElse(words, 'user'),
  origin: wordsOrEmpty,
  path: wordsOrEmpty,
  /** 'unstaged' when it waits to be looked at. */
  state: orElse(words, 'disabled'),
  enabled: flagOrFalse,
  /** 'trusted', 'content-changed', 'capabilities-changed' or 'not-reviewed' */
  trust_status: orElse(words, 'not-reviewed'),
  active: flagOrFalse,
  compatibility: orElse(words, 'full'),
  platforms: listOfWords,
  host_services: orAbsent(z.array(PluginHostService)),
  /** Where it draws. */
  ui: orAbsent(record(() => ({ seats: listOfWords }))),
  inventory: orElse(PluginInventory, {
    ...nothing,
    filesystem_roots: [],
    network_hosts: [],
    lifecycle_mutation: false,
  }),
  content_hash: wordsOrEmpty,
  diagnostics: orElse(z.array(PluginDiagnostic), []),
})

export const PluginRecord = record(pluginFields)
export type PluginRecord = z.infer<typeof PluginRecord>

/**
 * Nothing here ties `kind` to the fields that go with it: `command` and `url` can each be null
 * whatever the kind, so check the one you use. For the environment and the headers there are
 * fields for the keys alone, none for their values.
 */
const ReviewMcpServer = record(() => ({
  name: words,
  kind: orElse(words, 'stdio'),
  command: wordsOrNull,
  args: listOfWords,
  url: wordsOrNull,
  env_keys: listOfWords,
  header_keys: listOfWords,
}))
export type ReviewMcpServer = z.infer<typeof ReviewMcpServer>

/**
 * Tells more than `PluginHostService`: whether the service is offered at all, and both who shares
 * it and who withholds it. A line that doesn't say so counts as not offered.
 */
const HostServiceLine = record(() => ({
  service: someWords,
  offered: flagOrFalse,
  shared_with: parties,
  withheld_by: parties,
}))
export type HostServiceLine = z.infer<typeof HostServiceLine>

/** What the person says yes to. */
export const PluginReview = record(() => ({
  /** Sent back with the yes: it is worth nothing once the plugin is another. */
  token: words,
  capabilities: listOfWords,
  unsupported_capabilities: listOfWords,
  filesystem_roots: listOfWords,
  network_hosts: listOfWords,
  lifecycle_mutation: flagOrFalse,
  mcp_servers: orElse(z.array(ReviewMcpServer), []),
  skills: orElse(z.array(record(() => ({ name: words, description: wordsOrEmpty }))), []),
  commands: listOfWords,
  agents: listOfWords,
  hooks: listOfWords,
  host_services: orNull(record(() => ({ token: someWords, lines: orElse(z.array(HostServiceLine), []) }))),
}))
export type PluginReview = z.infer<typeof PluginReview>

/**
 * The fields of the list stay at the top level, and a key written after the spread would replace
 * one of the same name. `review` has no fallback, so a detail without it fails instead of showing
 * a plugin with nothing to agree to.
 */
export const PluginDetail = record(() => ({
  ...pluginFields(),
  repository: wordsOrNull,
  license: wordsOrNull,
  staged: flagOrFalse,
  review: PluginReview,
}))
export type PluginDetail = z.infer<typeof PluginDetail>

/**
 * `install` itself must be there, but what is in it may be missing: an empty one reads as not
 * installable, with neither spec nor reason. `existing_plugin` may be null or absent, so test for
 * both.
 */
export const PluginCandidate = record(() => ({
  name: words,
  display_name: wordsOrNull,
  description: wordsOrNull,
  homepage: wordsOrNull,
  version: wordsOrNull,
  author: wordsOrNull,
  platforms: listOfWords,
  categories: listOfWords,
  keywords: listOfWords,
  install: record(() => ({ installable: flagOrFalse, spec: wordsOrNull, reason: wordsOrNull })),
  existing_plugin: record(() => ({ name: someWords, version: wordsOrNull, scope: wordsOrNull })).nullish(),
  /** The names of what it brings. */
  adds: orAbsent(
    record(() => ({ connectors: listOfWords, skills: listOfWords, commands: listOfWords, hooks: listOfWords })),
  ),
}))
export type PluginCandidate = z.infer<typeof PluginCandidate>

/**
 * Candidates are read leniently: of five with one that has no name, the other four remain. A short
 * list is thus no proof that the marketplace offers no more.
 */
export const Marketplace = record(() => ({
  name: words,
  display_name: wordsOrNull,
  description: wordsOrNull,
  tier: wordsOrEmpty,
  source_path: wordsOrEmpty,
  /** Of its file, as it is now. */
  sha256: orAbsent(words),
  candidates: orElse(lenient(PluginCandidate), []),
}))
export type Marketplace = z.infer<typeof Marketplace>

/** Anything that plugins and others add to the agent. */
export const PluginIndexItem = record(() => ({
  /** "plugin:" and its id for a plugin. */
  id: someWords,
  kind: z.enum(['plugin', 'skill', 'connector', 'hook', 'command', 'profile']),
  name: someWords,
  description: wordsOrNull,
  source: orElse(z.enum(['built_in', 'user', 'project', 'other_app', 'runtime', 'plugin']), 'user'),
  state: orElse(z.enum(['enabled', 'disabled', 'needs_review', 'needs_sign_in', 'unavailable']), 'unavailable'),
  /** What a plugin adds. */
  labels: listOfWords,
  /** The id of the plugin that brings it. */
  plugin: wordsOrNull,
  tier: wordsOrNull,
}))
/**
 * `kind`, `source` and `state` are exact unions here, unlike the open words of `PluginRecord`. A
 * new kind has to be added to the enum before any item can carry it.
 */
export type PluginIndexItem = z.infer<typeof PluginIndexItem>

/** A feature of the program itself that can be switched like a plugin. */
export const PluginCatalogEntry = record(() => ({
  id: someWords,
  title: words.default(''),
  description: wordsOrNull,
  icon: wordsOrNull,
  experimental: flagOrFalse,
  enabled: flagOrFalse,
  available: orElse(z.boolean(), true),
  unavailable_reason: wordsOrNull,
  managed_by_config: flagOrFalse,
  settings_schema: z.unknown().nullish(),
  settings: orNull(z.record(z.string(), z.unknown())),
  restart_required: flagOrFalse,
  backing: wordsOrNull,
  bmh_package: wordsOrNull,
}))
/**
 * `title` is a string even where none was sent, since its default replaces undefined. That default
 * doesn't replace null.
 */
export type PluginCatalogEntry = z.infer<typeof PluginCatalogEntry>

/**
 * Without `editable` it can't be switched, and without `stage` it counts as 'stable'.
 */
export const EngineFeature = record(() => ({
  key: someWords,
  stage: orElse(words, 'stable'),
  enabled: flagOrFalse,
  label: wordsOrNull,
  description: wordsOrNull,
  editable: flagOrFalse,
  restart_required: flagOrFalse,
}))
export type EngineFeature = z.infer<typeof EngineFeature>

/**
 * For routes whose answer holds nothing that callers read.
 */
const Nothing = record(() => ({}))
/**
 * The same for both ways to install, from a source and from a marketplace. `outcome` is a plain
 * word, so a new one doesn't fail the answer.
 */
const Installed = record(() => ({
  name: words,
  content_hash: words,
  /** 'installed' or 'updated' */
  outcome: words,
}))

/**
 * Trusting takes two steps: the detail brings `review.token`, and the trust route wants it as
 * `token`. Settings go in a similar circle: the revision that was read goes back as
 * `expected_revision`, which takes null because the revision can be null, and `conflict` in the
 * answer has to be checked beside `written`.
 */
export const pluginLines = {
  'GET /v1/apps/plugins': { answer: record(() => ({ plugins: lenient(PluginRecord) })), often: true },
  'GET /v1/apps/plugins/{name}': { answer: PluginDetail },
  'POST /v1/apps/plugins/{name}/trust': {
    body: late(() => z.object({ token: words, host_services_token: words.optional() })),
    answer: Nothing,
  },
  'POST /v1/apps/plugins/{name}/enable': { answer: Nothing },
  'POST /v1/apps/plugins/{name}/disable': { answer: Nothing },
  'POST /v1/apps/plugins/{name}/revoke': { answer: Nothing },
  'POST /v1/apps/plugins/{name}/update': { answer: record(() => ({ outcome: words, content_hash: words })) },
  'POST /v1/apps/plugins/install': {
    body: late(() => z.object({ source: words, expected_content_hash: words.optional() })),
    answer: Installed,
  },
  'DELETE /v1/apps/plugins/{name}': { answer: Nothing },
  /** What the plugin keeps, not what the program keeps of it. */
  'GET /v1/apps/plugins/{name}/settings': {
    answer: record(() => ({
      value: z.record(z.string(), z.unknown()),
      writable: z.boolean(),
      revision: wordsOrNull,
    })),
  },
  'PUT /v1/apps/plugins/{name}/settings': {
    body: late(() => z.object({ value: z.record(z.string(), z.unknown()), expected_revision: words.nullish() })),
    answer: record(() => ({ written: z.boolean(), conflict: z.boolean(), revision: wordsOrNull })),
  },
  /** The person allows what a download was refused. */
  'POST /v1/network/allow': { body: late(() => z.object({ host: words })), answer: Nothing },
} satisfies Lines

/**
 * Installing from here names just the candidate; there is no `expected_content_hash` as in the
 * install route of `pluginLines`.
 */
export const marketplaceLines = {
  'GET /v1/apps/marketplaces': { answer: record(() => ({ marketplaces: lenient(Marketplace) })) },
  'POST /v1/apps/marketplaces': { body: late(() => z.object({ name: words, path: words })), answer: Nothing },
  'DELETE /v1/apps/marketplaces/{name}': { answer: Nothing },
  'POST /v1/apps/marketplaces/{name}/install': {
    body: late(() => z.object({ candidate: words })),
    answer: Installed,
  },
} satisfies Lines

/**
 * `items` has no fallback while `unavailable` has one. Look at `unavailable` before calling the
 * index complete, because items of a kind named there can be missing.
 */
export const pluginIndexLines = {
  'GET /v1/apps/plugin-index': {
    answer: record(() => ({
      items: lenient(PluginIndexItem),
      /** Kinds that could not be read. */
      unavailable: orElse(lenient(record(() => ({ kind: someWords }))), []),
    })),
  },
} satisfies Lines

/**
 * Two families with different switches: catalog entries have one route to enable and another to
 * disable, features a single route that takes the wanted state. Catalog settings are sent without
 * a revision, unlike those of a plugin.
 */
export const featureLines = {
  'GET /v1/apps/plugins/catalog': {
    answer: record(() => ({
      builtin: orElse(lenient(PluginCatalogEntry), []),
      experimental: orElse(lenient(PluginCatalogEntry), []),
      more: orElse(lenient(PluginCatalogEntry), []),
    })),
  },
  'POST /v1/apps/plugins/catalog/{id}/enable': { answer: Nothing },
  'POST /v1/apps/plugins/catalog/{id}/disable': { answer: Nothing },
  'PUT /v1/apps/plugins/catalog/{id}/settings': {
    body: late(() => z.object({ settings: z.record(z.string(), z.unknown()) })),
    answer: Nothing,
  },
  'GET /v1/features': { answer: record(() => ({ features: lenient(EngineFeature) })) },
  'POST /v1/features/{key}': { body: late(() => z.object({ enabled: z.boolean() })), answer: Nothing },
} satisfies Lines
