/** How providers and models are called in lists. */
import type { CatalogModel } from './records.ts'

const rewritten: [kinds: string[], names: RegExp, name: string][] = [
  [['openai'], /^openai(?:-compatible)?$/i, 'OpenAI API'],
  [['google', 'gemini'], /^(?:google )?gemini$/i, 'Gemini API'],
  [['openai-codex'], /^OpenAI Codex \(ChatGPT\)$/, 'ChatGPT subscription'],
]

/** Tells what one pays with, where the provider's own name leaves it open. */
export const rewriteProviderName = (kind: string, name: string): string =>
  rewritten.find(([kinds, names]) => kinds.includes(kind) && names.test(name))?.[2] ?? name

export function catalogProviderName(provider: {
  id: string
  display_name?: string | null
  model_provider_id?: string | null
}): string {
  const name = (provider.display_name ?? '').replace(/\s*\(custom\)\s*$/i, '').trim()
  return rewriteProviderName(provider.id, name) || provider.model_provider_id || provider.id
}

/** "Otter 3 20260131" of 2026-01-31 is a snapshot of "Otter 3". */
export function splitDateSuffix(name: string, date: string | null): { name: string; snapshot?: string } {
  const [, year = '', month, day] = /^(\d{4})-(\d{2})-(\d{2})/.exec(date ?? '') ?? []
  const [, plain, digits] = /^(.*?)[\s-]+(\d{4}|\d{6}|\d{8})$/.exec(name) ?? []
  const isOfDate =
    year && [`${month}${day}`, `${year.slice(2)}${month}${day}`, `${year}${month}${day}`].includes(digits!)
  return isOfDate && plain?.trim() ? { name: plain.trim(), snapshot: `${year}-${month}-${day}` } : { name }
}

/** Models of one provider. Two snapshots of one model keep their dates, or nobody could tell them apart. */
export function shortenDateSuffixes(models: readonly CatalogModel[]): CatalogModel[] {
  const short = models.map(({ name, date }) => splitDateSuffix(name, date))
  const counts = new Map<string, number>()
  for (const { name } of short) counts.set(name.toLowerCase(), (counts.get(name.toLowerCase()) ?? 0) + 1)
  return models.map((model, at) => {
    const { name, snapshot } = short[at]!
    return snapshot && counts.get(name.toLowerCase()) === 1 ? { ...model, name, snapshot } : model
  })
}
