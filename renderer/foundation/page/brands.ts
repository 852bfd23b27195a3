/** Which logo belongs to a provider, agent or service, by what the Engine, a catalog or a person calls it. */

/** Ids first, then names as they are shown; all in small letters. */
const brands = {
  github: [
    ['github', 'github-copilot'],
    ['github', 'github copilot'],
  ],
  linear: [['linear'], ['linear']],
  figma: [['figma'], ['figma']],
  supabase: [['supabase'], ['supabase']],
  discord: [['discord'], ['discord']],
  telegram: [['telegram'], ['telegram']],
  cnb: [['cnb'], ['cnb']],
  openrouter: [['openrouter'], ['openrouter']],
  huggingface: [['huggingface'], ['hugging face', 'hugging-face', 'huggingface']],
  anthropic: [
    ['anthropic', 'claude', 'claude-acp'],
    ['anthropic', 'claude agent', 'claude code', 'claude-agent', 'claude-code'],
  ],
  openaiCodex: [
    ['codex', 'codex-acp', 'openai-codex'],
    ['codex', 'codex cli', 'openai codex (chatgpt)', 'openai_codex'],
  ],
  gemini: [['gemini'], ['gemini', 'gemini api', 'gemini cli', 'gemini-cli', 'google gemini']],
  brellum: [
    ['brellum', 'brellum-acp', 'brellum-anthropic', 'brellum-harness'],
    ['brellum', 'brellum (anthropic api)', 'brellum harness', 'brellum-harness'],
  ],
  lmstudio: [[], ['lm studio', 'lmstudio']],
  atlassian: [
    ['atlassian', 'atlassian-rovo'],
    ['atlassian rovo', 'rovo dev'],
  ],
  clickup: [[], ['clickup']],
  neon: [[], ['neon']],
  prisma: [[], ['prisma postgres']],
  context7: [[], ['context7']],
  cerebras: [['cerebras'], []],
  together: [['together'], ['together ai', 'togetherai']],
  fireworks: [['fireworks'], ['fireworks ai', 'fireworks-ai']],
  zai: [['zai'], ['z.ai', 'zhipu ai / z.ai']],
  orcarouter: [['orcarouter'], []],
  xai: [
    ['grok', 'xai'],
    ['grok', 'xai'],
  ],
  stepfun: [['stepfun'], ['stepfun / stepflash']],
  novita: [['novita'], ['novita ai', 'novita-ai']],
} satisfies Record<string, [ids: string[], names: string[]]>

export type BrandKey = keyof typeof brands

/**
 * Turns one column into a lookup from each spelling to its brand: column 0 gives `claude-acp` →
 * `anthropic`, column 1 gives `claude code` → `anthropic`. A brand with an empty list there adds
 * nothing, so `lmstudio` is found only by name and `cerebras` only by id. If two brands listed the
 * same spelling in one column, the later would win.
 */
const tableOf = (column: 0 | 1): ReadonlyMap<string, BrandKey> =>
  new Map(Object.entries(brands).flatMap(([key, names]) => names[column].map((name) => [name, key as BrandKey])))

export const BRAND_BY_PROVIDER_ID = tableOf(0)
export const BRAND_BY_NAME = tableOf(1)

/** The logo of the first that has one. */
export function brandKeyFor(...names: (string | null | undefined)[]): BrandKey | undefined {
  // The order of the arguments is their precedence. With `(null, 'Other', ' Claude Code ')` the
  // first two find nothing and the third, trimmed and in small letters, gives `anthropic`.
  for (const name of names) {
    // The tables hold only small letters, so a new entry with a capital would never be found. A
    // missing name becomes the empty text, which neither table has.
    const plain = name?.trim().toLowerCase() ?? ''
    // An id wins over a shown name. Only the whole text matches, never a part of it.
    const key = BRAND_BY_PROVIDER_ID.get(plain) ?? BRAND_BY_NAME.get(plain)
    if (key) return key
  }
  return undefined
}
