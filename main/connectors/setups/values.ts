/** Values as other programs write them: with variables, and with places that they fill in themselves. */

export interface SetupContext {
  /** The person's home folder. */
  home: string
  /** The window's. */
  folder: string | null
  system: NodeJS.Platform
}

const mostEntries = 128

const textOf = (value: unknown): string | null =>
  typeof value === 'string' ? value : typeof value === 'number' || typeof value === 'boolean' ? String(value) : null

export const isObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** Null when it can't be read; nothing at all is an empty list. */
export function readTexts(value: unknown): string[] | null {
  if (value === undefined || value === null) return []
  if (!Array.isArray(value) || value.length > mostEntries) return null
  const texts = value.map(textOf)
  return texts.includes(null) ? null : (texts as string[])
}

/** The same for a record, as pairs. */
export function readPairs(value: unknown): [name: string, text: string][] | null {
  if (value === undefined || value === null) return []
  const texts = isObject(value) ? readTexts(Object.values(value)) : null
  return texts && Object.keys(value).map((name, at) => [name, texts[at]!])
}

export function expandSetupValue(text: string, { home, folder }: SetupContext): string {
  return text
    .replace(/\$\{userHome\}/g, () => home)
    .replace(/\$\{workspaceFolder\}/g, (found) => folder ?? found)
    .replace(/\$?\{env:([A-Za-z_]\w*)\}/g, (_, name) => `\${${name}}`)
}

/** The other program would ask for a part of it, or fill in what nobody else knows. Our own keys are for nobody. */
export const isPrompted = (value: string): boolean =>
  /\$\{(?:(?:input|workspaceFolder|command|config)\}|ridavuz_|\w*[^\w}])/i.test(value)

/** No connector may name a variable of ours: it could get the token of another. */
export const isVariable = (name: string): boolean => /^(?!ridavuz_)[A-Za-z_]\w*$/i.test(name)

/** The variable that an expanded value consists of. */
export function variableIn(value: string): string | null {
  const [, braced, bare] = /^\s*\$(?:\{([A-Za-z_]\w*)\}|([A-Za-z_]\w*))\s*$/.exec(value) ?? []
  return braced ?? bare ?? null
}

/** What a bearer token is: `Bearer` and a value. */
export const bearerIn = (value: string): string | null => /^\s*Bearer\s+(\S.*)$/i.exec(value)?.[1] ?? null
