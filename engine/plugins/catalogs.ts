/**
 * Catalogs: files that name plugins, with where each comes from. Such a file is JSON:
 *
 *     { "display_name": "…", "description": "…", "plugins": [
 *       { "source": "./notepad", "categories": ["documents"], "keywords": ["notes"] },
 *       { "source": "npm:some-plugin@1.2.0", "name": "some-plugin", "version": "1.2.0", "description": "…" } ] }
 *
 * `source` is a folder beside the file, or whatever `sources.ts` knows but a full path. A plugin beside the file tells the
 * rest itself; any other needs its name, and may have `display_name`, `version`, `description`, `author`, `homepage` and
 * `platforms`.
 */
import { createHash } from 'node:crypto'
import { realpath } from 'node:fs/promises'
import { dirname, isAbsolute, join } from 'node:path'
import type { Clock } from '#core/clock.ts'
import type { Marketplace, PluginCandidate } from '#core/engine/plugins.ts'
import { z } from '#core/schema.ts'
import { type Answer, problem } from '#engine/http/route.ts'
import { readOrdinary } from '#engine/run/ordinary.ts'
import { type Contents, createContentsReader } from './contents.ts'
import type { KeptFile } from './kept.ts'
import { aboutPlugin, isPluginName, runsHere } from './manifest.ts'
import type { Plugin } from './plugins.ts'
import { parseSource } from './sources.ts'

const list = z.array(z.string().max(100)).max(50).optional()

const Offer = z.object({
  source: z.string().min(1).max(2000),
  name: z.string().refine(isPluginName).optional(),
  ...aboutPlugin,
  homepage: z.string().max(2000).optional(),
  categories: list,
  keywords: list,
})
type Offer = z.infer<typeof Offer>

const Catalog = z.object({
  display_name: z.string().max(100).optional(),
  description: z.string().max(2000).optional(),
  plugins: z.array(z.unknown()).max(2000),
})

type Candidate = z.input<typeof PluginCandidate>

interface Around {
  catalog: string
  installed: readonly Plugin[]
  /** Whether a plugin was taken from this catalog, under this name. */
  isFrom(plugin: Plugin, candidate: string): boolean
}

export type Catalogs = ReturnType<typeof createCatalogs>

const largest = 4 * 1024 * 1024
/** The application brings it along. */
const ours = 'ridavuz'

/** Who made something, as its files have it. That it was us is believed of our own catalog only. */
export const believed = (maker: string | undefined, catalog: string | undefined) =>
  catalog === ours || maker?.toLowerCase() !== ours ? maker : undefined

export interface CatalogsNeeds {
  file: KeptFile
  home: string
  clock: Clock
}

export function createCatalogs({ file, home, clock }: CatalogsNeeds) {
  const contentsOf = createContentsReader(clock)

  async function read(path: string) {
    const text = await readOrdinary(path, largest)
    const { plugins, ...about } = Catalog.parse(JSON.parse(text.toString()))
    const offers = plugins.flatMap((one) => Offer.safeParse(one).data ?? [])
    return { about, offers, sha256: createHash('sha256').update(text).digest('hex') }
  }

  /** The folder that an offer names beside its catalog; null for one from elsewhere. Throws where there is none. */
  async function folderOf(path: string, { source }: Offer): Promise<string | null> {
    if (!/^\.\//.test(source)) return null
    const place = await realpath(dirname(path))
    const folder = await realpath(join(place, source))
    if (!folder.startsWith(join(place, '/'))) throw new Error('It lies outside of the catalog')
    return folder
  }

  async function candidateOf(path: string, offer: Offer, { catalog, installed, isFrom }: Around): Promise<Candidate[]> {
    const folder = await folderOf(path, offer).catch(() => undefined)
    if (folder === undefined) return []
    const contents = folder === null ? null : await contentsOf(folder)
    const about = { ...offer, ...contents?.manifest }
    const { name, platforms = [] } = about
    if (!name) return []
    const spec = folder ?? offer.source
    const reason = refusalOf(contents, spec, platforms)
    // One from elsewhere would never become this one by an update.
    const existing = installed.find((one) => one.name === name && (one.scope === 'workspace' || isFrom(one, name)))
    return [
      {
        ...{ name, platforms, categories: offer.categories ?? [], keywords: offer.keywords ?? [] },
        ...{ display_name: about.display_name, description: about.description, version: about.version },
        ...{ author: believed(about.author, catalog), homepage: offer.homepage ?? contents?.manifest?.repository },
        install: { installable: reason === null, spec, reason },
        ...(contents && { adds: additionsOf(contents) }),
        ...(existing && {
          existing_plugin: { name, version: existing.contents.manifest?.version, scope: existing.scope },
        }),
      },
    ]
  }

  function refusalOf(contents: Contents | null, spec: string, platforms: readonly string[]): string | null {
    if (contents?.trouble) return contents.trouble
    if (!runsHere(platforms)) return `It is made for ${platforms.join(', ')}.`
    // A full path would be one of somebody else's computer.
    return contents || (!isLocal(spec) && parseSource(spec, home)) ? null : 'The catalog doesn’t say where it is.'
  }

  return {
    /** Each as its file is now. One that can't be read offers nothing. */
    async list(installed: readonly Plugin[]): Promise<z.input<typeof Marketplace>[]> {
      const all = Object.entries(file.read().catalogs).map(async ([name, path]) => {
        const tier = name === ours ? 'official' : ''
        const isFrom = ({ kept: { from } }: Plugin, candidate: string) =>
          from.catalog?.name === name && from.catalog.candidate === candidate
        try {
          const { about, offers, sha256 } = await read(path)
          const around = { catalog: name, installed, isFrom }
          const candidates = await Promise.all(offers.map((offer) => candidateOf(path, offer, around)))
          const display_name = believed(about.display_name, name)
          return { name, ...about, display_name, tier, source_path: path, sha256, candidates: candidates.flat() }
        } catch {
          return { name, tier, source_path: path, candidates: [] }
        }
      })
      return Promise.all(all)
    },

    /** Where one of its plugins comes from today, in a form that `parseSource` knows. */
    async sourceOf(catalog: string, candidate: string): Promise<string | Answer<never>> {
      const path = file.read().catalogs[catalog]
      if (path === undefined) return problem(409, 'catalog_gone', `The catalog “${catalog}” is not there any more.`)
      try {
        for (const offer of (await read(path)).offers) {
          const folder = await folderOf(path, offer).catch(() => undefined)
          const name = folder ? (await contentsOf(folder)).manifest?.name : offer.name
          if (name === candidate && (folder || !isLocal(offer.source))) return folder ?? offer.source
        }
      } catch (error) {
        return problem(409, 'catalog_unreadable', `The catalog can’t be read: ${(error as Error).message}`)
      }
      return problem(409, 'plugin_not_offered', `The catalog has no plugin “${candidate}”.`)
    },

    async add(name: unknown, path: unknown): Promise<Answer<never> | null> {
      if (typeof name !== 'string' || !/^[\w.-]{1,64}$/.test(name) || name.includes('..')) {
        return problem(400, 'invalid_name', 'A catalog’s name is made of letters, digits and . _ -')
      }
      if (typeof path !== 'string' || !isAbsolute(path)) {
        return problem(400, 'invalid_path', 'A catalog is a file of this computer, named by its full path.')
      }
      const refusal = await read(path).then(
        () => null,
        () => problem(422, 'invalid_catalog', 'There is no catalog of plugins that Ridavuz can read.'),
      )
      if (refusal) return refusal
      return file.change(({ catalogs }) => {
        if (Object.hasOwn(catalogs, name)) return problem(409, 'name_taken', `There is a catalog “${name}”.`)
        catalogs[name] = path
        return null
      })
    },

    remove: (name: string) =>
      file.change(({ catalogs }): Answer<never> | null => {
        if (!Object.hasOwn(catalogs, name)) return problem(404, 'catalog_not_found', 'There is no such catalog.')
        delete catalogs[name]
        return null
      }),
  }
}

const isLocal = (source: string) => /^([/\\~.]|[a-z]:)/i.test(source)

const namesOf = (all: readonly { name: string }[]) => all.map(({ name }) => name)

const additionsOf = ({ servers, skills, commands, hooks }: Contents) => ({
  ...{ connectors: namesOf(servers), skills: namesOf(skills), commands: namesOf(commands) },
  hooks: hooks.map(({ event }) => event),
})
