/** Puts a plugin among the person's, or a newer one into its place. A new one is off until the person has looked at it. */
import { randomUUID } from 'node:crypto'
import { mkdir, rename } from 'node:fs/promises'
import { type Answer, ok, problem } from '#engine/http/route.ts'
import { isFull } from '#engine/store/sql.ts'
import { type createBring, reasonOf } from './bring.ts'
import type { Catalogs } from './catalogs.ts'
import { readContents } from './contents.ts'
import type { Kept, KeptPlugin } from './kept.ts'
import type { Plugin, Plugins } from './plugins.ts'
import { answered, Refused } from './refused.ts'
import { isSameSource, parseSource } from './sources.ts'
import { TreeTrouble } from './tree.ts'

export interface InstallNeeds {
  plugins: Plugins
  catalogs: Catalogs
  bring: ReturnType<typeof createBring>
  home: string
}

export interface Installed {
  name: string
  content_hash: string
  outcome: 'installed' | 'updated' | 'unchanged'
}

interface Wish {
  from: KeptPlugin['from']
  /** It has to be this very content. */
  hash?: string | undefined
  /** It has to be this very plugin. */
  name?: string
  signal: AbortSignal
}

/** Less than the application waits. */
const patienceMs = 280_000

export function createInstall({ plugins, catalogs, bring, home }: InstallNeeds) {
  const { file, at, making, idOf, list } = plugins

  const install = ({ from, hash, name, signal }: Wish) =>
    making(async (made) => {
      const source = parseSource(from.source, home)
      if (!source) return badSource
      const place = await bring(source, made, AbortSignal.any([signal, AbortSignal.timeout(patienceMs)])).catch(
        (error) => {
          if (error instanceof Refused || isFull(error)) throw error
          if (error instanceof TreeTrouble) throw new Refused(invalid(error.message))
          throw new Refused(problem(502, 'download_failed', `It could not be fetched: ${reasonOf(error)}.`))
        },
      )
      const contents = await readContents(place)
      const { manifest } = contents
      if (!manifest) return invalid(contents.trouble)
      if (hash !== undefined && hash !== contents.hash) return otherContent
      if (name !== undefined && name !== manifest.name) {
        return problem(409, 'other_plugin', `There is another plugin now: “${manifest.name}”.`)
      }
      return put(place, { name: manifest.name, content_hash: contents.hash }, from)
    }).catch(answered)

  /** Moves a whole folder to where it belongs. Whoever looks meanwhile finds the old plugin or the new one. */
  async function put(
    place: string,
    { name, content_hash }: Omit<Installed, 'outcome'>,
    from: KeptPlugin['from'],
  ): Promise<Answer<Installed>> {
    const others = await list()
    if (others.some((other) => other.name === name && other.scope === 'workspace')) {
      return problem(409, 'name_taken', `This folder has a plugin “${name}” of its own.`)
    }
    const id = idOf(name)
    const before = others.find((other) => other.id === id)
    return file.change(async (kept): Promise<Answer<Installed>> => {
      const known = kept.plugins[id]
      if (known && !isSameOrigin(known.from, from, home)) {
        return problem(409, 'name_taken', `There is a plugin “${name}” from elsewhere. Remove it first.`)
      }
      if (known && before?.contents.hash === content_hash) {
        kept.plugins[id] = { ...known, from }
        return ok({ name, content_hash, outcome: 'unchanged' })
      }
      const files = `${name}-${randomUUID().slice(0, 8)}`
      await mkdir(at('files'), { recursive: true, mode: 0o700 })
      await rename(place, at('files', files))
      const fresh = () => ({ enabled: false, reviewed: null, settings: settingsFor(id, from, kept) })
      kept.plugins[id] = { ...(known ?? fresh()), files, from }
      return ok({ name, content_hash, outcome: known ? 'updated' : 'installed' })
    })
  }

  /** Those that it had before it was removed. */
  function settingsFor(id: string, from: KeptPlugin['from'], { removed }: Kept) {
    const at = removed.findIndex((one) => one.id === id && isSameOrigin(one.from, from, home))
    return at < 0 ? `${randomUUID()}.json` : removed.splice(at, 1)[0]!.settings
  }

  /** What the catalog leads to has to be what it calls it: that is what the person has chosen. */
  async function fromCatalog(name: string, candidate: string, signal: AbortSignal) {
    const source = await catalogs.sourceOf(name, candidate)
    if (typeof source !== 'string') return source
    return install({ from: { source, catalog: { name, candidate } }, name: candidate, signal })
  }

  return {
    install: (source: string, hash: string | undefined, signal: AbortSignal) =>
      install({ from: { source, catalog: null }, hash, signal }),

    fromCatalog,

    /** Fetches what there is now: of a plugin from a catalog what that names today. */
    async update({ name, scope, kept: { from } }: Plugin, signal: AbortSignal): Promise<Answer<Installed>> {
      if (scope === 'workspace') return problem(409, 'part_of_folder', 'This plugin comes with the folder.')
      const { catalog } = from
      return catalog ? fromCatalog(catalog.name, catalog.candidate, signal) : install({ from, name, signal })
    },
  }
}

/** Another one of the same name would find what this one keeps. */
const isSameOrigin = (one: KeptPlugin['from'], other: KeptPlugin['from'], home: string) =>
  one.catalog && other.catalog
    ? one.catalog.name === other.catalog.name && one.catalog.candidate === other.catalog.candidate
    : isSameSource(one.source, other.source, home)

const invalid = (why: string | null) => problem(422, 'invalid_plugin', `This is no plugin. ${why}`)

const badSource = problem(
  400,
  'invalid_source',
  'A plugin comes from github:owner/repository, npm:package, an https address or a full path.',
)
const otherContent = problem(409, 'other_content', 'This is not the content that was asked for.')
