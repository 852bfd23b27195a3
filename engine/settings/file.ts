/**
 * The person's settings file: which model servers of their own there are, and who thinks until they choose somebody else.
 * It is theirs. The program only ever reads it, and nothing that the agent does reaches it.
 */
import { readFileSync, statSync } from 'node:fs'
import { isAbsolute, join } from 'node:path'
import { parse, TomlError } from 'smol-toml'
import { z } from '#core/schema.ts'
import { knownProviders } from '#engine/models/known.ts'
import type { Format } from '#engine/models/route.ts'
import { ownFolder } from '#engine/workspace/own.ts'

/** `[providers.ID]`. What it leaves out is as usual for that provider, if there is a usual one. */
export interface NamedProvider {
  name?: string
  /** Where the format's paths begin, without a slash at the end. */
  address?: string
  format?: Format
  /** It wants a key. Without this a server that only this file knows is one of the person's own, which costs nothing. */
  needsKey?: boolean
}

/** `[agents.ID]`: an agent program that speaks the protocol by itself. */
export interface NamedAgent {
  name?: string
  command: [string, ...string[]]
}

/** `[voice]`: programs of the person's own, each with its words. */
export interface NamedVoice {
  /** Finds a WAV on its input and writes what was said. */
  listen?: [string, ...string[]]
  /** Finds words on its input and writes a WAV. */
  speak?: [string, ...string[]]
}

export interface FileSettings {
  provider: string | null
  model: string | null
  providers: ReadonlyMap<string, NamedProvider>
  agents: ReadonlyMap<string, NamedAgent>
  voice: NamedVoice
}

export interface SettingsFile {
  /** As it is now. While there is a mistake in it, as it was before. */
  read(): FileSettings
  /** Another text for each file that was read. */
  version(): string
}

/** Never by a path that goes on from the folder that somebody has opened: it would bring its own settings along. */
export const settingsPath = (environment: Record<string, string | undefined>): string => {
  const named = environment.RIDAVUZ_CONFIG_PATH?.trim()
  return named && isAbsolute(named) ? named : join(ownFolder(environment), 'config.toml')
}

const empty: FileSettings = { provider: null, model: null, providers: new Map(), agents: new Map(), voice: {} }

/** Throws when there is a mistake in the file: better no start than one without what the person has set. */
export function openSettingsFile(path: string, log: (line: string) => void): SettingsFile {
  const look = () => {
    const found = statSync(path, { throwIfNoEntry: false })
    return found ? `${found.ino} ${found.size} ${found.mtimeMs}` : ''
  }
  function load(): { seen: string; settings: FileSettings } {
    try {
      const seen = look()
      return { seen, settings: seen ? readSettingsText(readFileSync(path, 'utf8')) : empty }
    } catch (error) {
      if (error instanceof Mistake) {
        // The host looks for these very words, to lead the person to the place.
        throw new Error(
          `failed to parse config at "${path}" (line ${error.line}, column ${error.column}): ${error.message}`,
        )
      }
      throw new Error(`failed to inspect config path ${path}: ${(error as Error).message}`)
    }
  }

  let { seen, settings } = load()
  let complained = ''
  function follow() {
    try {
      const now = look()
      if (now !== seen && now !== complained) {
        complained = now
        ;({ seen, settings } = load())
      }
    } catch (error) {
      log(`${(error as Error).message}. What it said before still holds.`)
    }
  }
  return {
    read() {
      follow()
      return settings
    },
    version() {
      follow()
      return seen
    },
  }
}

class Mistake extends Error {
  readonly line: number
  readonly column: number
  constructor(message: string, line: number, column = 1) {
    super(message)
    this.line = line
    this.column = column
  }
}

const address = z
  .string()
  .transform((text) => URL.parse(text.trim()))
  .refine(
    (url) => url && /^https?:$/.test(url.protocol) && !url.username && !url.password && !url.search && !url.hash,
    {
      error: 'has to be an http or https address',
    },
  )
  .transform((url) => url!.href.replace(/\/+$/, ''))

const word = z.string('has to be a text').trim().min(1, 'is empty')

const Provider = z.object({
  name: word.max(100, 'is too long').optional(),
  address: address.optional(),
  format: z.enum(['responses', 'messages', 'chat', 'google'], 'is responses, messages, chat or google').optional(),
  needs_key: z.boolean('is true or false').optional(),
})

/** One by a path that goes on from somewhere would be whatever lies in the folder. */
const program = word.refine((name) => isAbsolute(name) || !/[\\/]/.test(name), 'begins with a name or a full path')

const command = z.tuple([program], z.string('has to be a text'), 'is a list: the program, then its words')

const Agent = z.object({ name: word.max(100, 'is too long').optional(), command })

const Voice = z.object({ listen: command.optional(), speak: command.optional() }, 'holds programs')

const id = z.string().regex(/^[\w.~-]{1,100}$/, 'is made of letters, digits and . _ ~ -')

/** Other programs keep settings of their own here, so what isn't known is left alone. */
const File = z.object({
  provider: word.optional(),
  model: word.optional(),
  providers: z.record(id, Provider, 'holds providers by name').optional(),
  agents: z.record(id, Agent, 'holds agent programs by name').optional(),
  voice: Voice.optional(),
})

export function readSettingsText(text: string): FileSettings {
  let raw: unknown
  try {
    raw = parse(text, { integersAsBigInt: 'asNeeded' })
  } catch (error) {
    // Its message goes on with the lines around, which are for a terminal.
    if (error instanceof TomlError) throw new Mistake(error.message.split('\n', 1)[0]!, error.line, error.column)
    throw error
  }
  const read = File.safeParse(raw)
  if (!read.success) {
    const { path, message } = read.error.issues[0]!
    throw new Mistake(`${path.join('.')} ${message}`, lineOf(text, path.map(String)))
  }
  const { provider = null, model = null, providers = {}, agents = {}, voice = {} } = read.data
  for (const [id, { address }] of Object.entries(providers)) {
    const isKnown = address || knownProviders.some((known) => known.id === id)
    if (!isKnown) throw new Mistake(`providers.${id} needs an address`, lineOf(text, ['providers', id]))
  }
  return {
    provider,
    model,
    voice: voice as NamedVoice,
    agents: new Map(Object.entries(agents) as [string, NamedAgent][]),
    providers: new Map(
      Object.entries(providers).map(([id, { needs_key, ...named }]) => [
        id,
        { ...named, ...(needs_key !== undefined && { needsKey: needs_key }) } as NamedProvider,
      ]),
    ),
  }
}

/** Where the last of these names stands, each looked for below the one before. */
function lineOf(text: string, path: readonly string[]): number {
  const lines = text.split('\n')
  let at = 0
  for (const name of path) {
    const found = lines.findIndex((line, n) => n >= at && !/^\s*#/.test(line) && line.includes(name))
    if (found >= 0) at = found
  }
  return at + 1
}
