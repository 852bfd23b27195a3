/**
 * What each server has offered when it was last asked. With that a turn begins without waiting for any of them, and they
 * start only once somebody calls. All Engines share it.
 */
import type { Tool as ServedTool } from '@modelcontextprotocol/client'
import { createHash } from 'node:crypto'
import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { z } from '#core/schema.ts'
import { isRecord } from '#core/records/open.ts'
import { writeWhole } from '#engine/store/whole.ts'
import { wholeLetters } from './results.ts'
import type { Server } from './roster.ts'

const texts = z.array(z.string())

const KnownTool = z.object({
  name: z.string(),
  description: z.string(),
  input: z.record(z.string(), z.unknown()),
  /** By its own words it only looks. */
  looksOnly: z.boolean(),
  /** Who may call it, 'model' or 'app'; empty: both. */
  visibility: texts,
  /** The page that shows its results. */
  page: z.string().nullable(),
  entrypoints: z.array(z.object({ type: z.string(), title: z.string().nullable() })),
})
export type KnownTool = z.infer<typeof KnownTool>

const Known = z.object({
  at: z.number(),
  tools: z.array(KnownTool),
  resources: z.boolean(),
  prompts: z.boolean(),
})
export type Known = z.infer<typeof Known>

export type KnownTools = ReturnType<typeof createKnownTools>

export function createKnownTools(folder: string) {
  const cache = new Map<string, Known>()

  /** Another one for another server of the same name. */
  const fileOf = ({ name, command, args, url, folder: own }: Server) => {
    const text = JSON.stringify([name, command, args, url, own])
    return join(folder, `${createHash('sha256').update(text).digest('hex')}.json`)
  }

  return {
    /** Null for one that nobody has asked yet. */
    of(server: Server): Known | null {
      const file = fileOf(server)
      const known = cache.get(file)
      if (known) return known
      try {
        const read = Known.parse(JSON.parse(readFileSync(file, 'utf8')))
        cache.set(file, read)
        return read
      } catch {
        return null
      }
    },
    keep(server: Server, known: Known) {
      const file = fileOf(server)
      cache.set(file, known)
      try {
        writeWhole(file, JSON.stringify(known))
      } catch {
        // The next Engine asks again.
      }
    },
    forget(server: Server) {
      const file = fileOf(server)
      cache.delete(file)
      rmSync(file, { force: true })
    },
  }
}

const mostTools = 2000
const longestDescription = 8000
const longestInput = 100_000
/** The person reads it when they are asked. With line ends or signs that nobody sees it could say anything. */
const isToolName = (name: string) => /^[^\p{C}\p{Zl}\p{Zp}]{1,200}$/u.test(name)

/** What a server says of its tools, as far as it can be true. */
export function readTools(served: readonly ServedTool[]): KnownTool[] {
  const names = new Set<string>()
  return served.slice(0, mostTools).flatMap((tool) => {
    const { name, title, description, inputSchema, annotations, _meta: about = {} } = tool
    if (!isToolName(name) || names.has(name)) return []
    names.add(name)
    const ui = isRecord(about.ui) ? about.ui : {}
    const page = [ui.resourceUri, about['ui/resourceUri']].find((one) => typeof one === 'string')
    const entrypoints = Array.isArray(ui.entrypoints) ? ui.entrypoints.filter(isRecord) : []
    return {
      name,
      description: wholeLetters((description || title || annotations?.title || '').slice(0, longestDescription)),
      input: JSON.stringify(inputSchema).length > longestInput ? { type: 'object' } : inputSchema,
      looksOnly: annotations?.readOnlyHint === true,
      visibility: Array.isArray(ui.visibility) ? ui.visibility.filter((one) => typeof one === 'string') : [],
      page: typeof page === 'string' ? page : null,
      entrypoints: entrypoints.flatMap(({ type, title: shown }) =>
        typeof type === 'string' ? { type, title: typeof shown === 'string' ? shown : null } : [],
      ),
    }
  })
}
