/** What a tool server is made of, and the servers that a folder of files brings in its `mcp.json`. */
import { join } from 'node:path'
import { z } from '#core/schema.ts'
import { readOrdinaryText } from '#engine/run/ordinary.ts'

export interface ServerDefinition {
  name: string
  /** How one on this computer starts: a program by its name or full path, or by a path from the folder that brings it. */
  command: string | null
  args: string[]
  /** Where one elsewhere is. */
  url: string | null
  transport: 'sse' | null
  /** What it finds in its environment. Values may name variables of the Engine as "${NAME}", those of headers too. */
  env: Record<string, string>
  headers: Record<string, string>
}

export interface ServersOfFolder {
  servers: ServerDefinition[]
  /** What couldn't be read, in words for the person. */
  problems: string[]
}

/** Goes into the path of a request, and into the names of tools. */
export const isServerName = (name: unknown): name is string =>
  typeof name === 'string' && /^[\w.-]{1,64}$/.test(name) && !name.includes('..') && name !== '.'

const longest = 32_768
const text = z.string('has to be a text').max(longest, 'is too long')
const variable = z.string().regex(/^[A-Za-z_]\w*$/, 'is no name of a variable')
const header = z.string().regex(/^[\w!#$%&'*+.^`|~-]+$/, 'is no name of a header')

const address = text.refine((given) => {
  const url = URL.parse(given)
  return url !== null && /^https?:$/.test(url.protocol) && !url.username && !url.password
}, 'has to be an http or https address, without a password in it')

export const DefinitionFields = z.object({
  command: text.trim().min(1, 'is empty').nullish(),
  args: z.array(text, 'has to be a list').max(1000, 'is too long').nullish(),
  url: address.nullish(),
  /** Others write here what the address tells already. */
  transport: text.nullish(),
  env: z.record(variable, text, 'has to be a record').nullish(),
  headers: z.record(header, text, 'has to be a record').nullish(),
})

/** Reads it from what somebody has written. What is wrong with it is said in words for the person. */
export function readDefinition(name: string, given: unknown): ServerDefinition | { problem: string } {
  const read = DefinitionFields.safeParse(given)
  if (!read.success) {
    const { path, message } = read.error.issues[0]!
    return { problem: `${path.join('.') || 'It'} ${message}.` }
  }
  const { command = null, args, url = null, transport, env, headers } = read.data
  if ((command === null) === (url === null)) return { problem: 'It has to have either a command or an address.' }
  const definition: ServerDefinition = {
    ...{ name, command, url },
    args: args ?? [],
    transport: url !== null && transport === 'sse' ? 'sse' : null,
    env: env ?? {},
    headers: headers ?? {},
  }
  const own = ownVariableIn(definition)
  return own ? { problem: `${own} belongs to Ridavuz itself, so no connector gets it.` } : definition
}

/** With such a variable one connector would get the token of another. */
export function ownVariableIn({ env, headers }: Pick<ServerDefinition, 'env' | 'headers'>): string | null {
  const named = [...Object.values(env), ...Object.values(headers)].flatMap(variablesIn)
  return [...Object.keys(env), ...named].find(isOwnVariable) ?? null
}

export const isOwnVariable = (name: string) => /^ridavuz_/i.test(name)

const reference = /\$\{(\w+)\}/g
export const variablesIn = (value: string) => [...value.matchAll(reference)].map(([, name]) => name!)

/** A value with what its variables hold; null when one of them is missing. */
export function fillIn(value: string, environment: Record<string, string | undefined>): string | null {
  if (variablesIn(value).some((name) => environment[name] === undefined || isOwnVariable(name))) return null
  return value.replace(reference, (_, name: string) => environment[name]!)
}

const fileName = 'mcp.json'
const File = z.object({ mcpServers: z.record(z.string(), z.unknown()) })

/** Never rejects. A folder without the file brings none. */
export async function readServers(folder: string): Promise<ServersOfFolder> {
  const path = join(folder, fileName)
  let json: unknown
  try {
    json = JSON.parse(await readOrdinaryText(path))
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException
    return { servers: [], problems: code === 'ENOENT' ? [] : [`${fileName} can’t be read: ${message}`] }
  }
  const file = File.safeParse(json)
  if (!file.success) return { servers: [], problems: [`${fileName} has no record “mcpServers”.`] }
  const servers: ServerDefinition[] = []
  const problems: string[] = []
  for (const [name, given] of Object.entries(file.data.mcpServers)) {
    const read = isServerName(name) ? readDefinition(name, given) : { problem: 'It has no possible name.' }
    if ('problem' in read) problems.push(`${fileName}, “${name.slice(0, 100)}”: ${read.problem}`)
    else servers.push(read)
  }
  return { servers, problems }
}
