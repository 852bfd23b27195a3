/** Model ids as words: "claude-3-5-sonnet" is Claude 3.5 Sonnet. */

const knownWords: Readonly<Record<string, string>> = {
  gpt: 'GPT',
  oss: 'OSS',
  claude: 'Claude',
  gemini: 'Gemini',
  muse: 'Muse',
  grok: 'Grok',
  brellum: 'Brellum',
  qwen: 'Qwen',
  kimi: 'Kimi',
  codex: 'Codex',
  opencode: 'OpenCode',
  copilot: 'Copilot',
  xhigh: 'Extra',
}

/**
 * Only own properties count, so a part like "constructor" finds nothing inherited from
 * Object.prototype.
 */
const known = (word: string) => {
  const key = word.toLowerCase()
  return Object.hasOwn(knownWords, key) ? knownWords[key] : undefined
}

const capitalized = (word: string) => word.replace(/^[a-z]/, (letter) => letter.toUpperCase())

const withoutSigns = (text: string) => text.replace(/[+-](?=\d)/g, ' ')

export function prettyModelName(id: string | null | undefined): string | null {
  const name = id?.trim()
  if (!name) return null
  // Somebody has written it for people already.
  if (name.includes(' ')) return withoutSigns(name)
  // A dash between digits becomes a point only when a single digit follows it: "claude-3-5-sonnet"
  // gives 3.5, while "2024-08-06" has two digits after each dash and stays three parts.
  const parts = name
    .replace(/(\d)-(\d)(?=-|$)/g, '$1.$2')
    .split(/[-_]+/)
    .filter(Boolean)
  if (parts.length === 0) return null
  return withoutSigns(parts.map(prettyPart).join(' ')).replace(/ +/g, ' ').trim()
}

function prettyPart(part: string): string {
  const whole = known(part)
  if (whole) return whole
  // Only a known word is parted from its number: "qwen3" gives "Qwen 3", but "o3" gives "O3". What
  // doesn't match, like "4o", leaves `letters` empty and ends in `capitalized`.
  const [, letters = '', number = ''] = /^([a-z]+)(\d+(?:\.\d+)?)$/i.exec(part) ?? []
  if (letters.toLowerCase() === 'v') return `V${number}`
  const family = known(letters)
  return family ? `${family} ${number}` : capitalized(part)
}

export interface ModelledRow {
  model: string | null
  agent: { kind: string; id?: string; model?: string }
}

/** The model of a conversation at work; `modelNameOf` knows how an agent from outside calls its models. */
export function workerModelLabel(
  { model, agent }: ModelledRow,
  modelNameOf?: (agentId: string, model: string) => string | null,
): string | null {
  const own = agent.kind === 'acp' ? agent.model : undefined
  // When `modelNameOf` has no name, the agent's own model id is used, and the row's `model` only
  // after that.
  const name = ((own && agent.id && modelNameOf?.(agent.id, own)) || own || model)?.trim()
  if (!name) return null
  const short = name.includes(' ') ? name : name.slice(name.lastIndexOf('/') + 1)
  return prettyModelName(short)?.replace(/\bGlm\b/g, 'GLM') || null
}
