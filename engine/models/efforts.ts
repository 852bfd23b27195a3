/** How hard a model can be told to think, by what its maker's package documents. No list of a provider tells it. */
import type { Format } from './route.ts'

/** The first that fits holds; whoever fits none can't be told. */
const rules: readonly [Format, RegExp, levels: string][] = [
  ['responses', /^gpt-5(\.\d+)?-(chat|pro)|^o1-(mini|preview)/, ''],
  ['responses', /^gpt-(6-(sol|luna)|6\.1-terra)$|^gpt-5\.6/, 'off low medium high xhigh max'],
  ['responses', /^gpt-([6-9]|\d\d)/, 'low medium high xhigh max'],
  ['responses', /^gpt-5(\.\d+)?-codex/, 'low medium high'],
  ['responses', /^gpt-5\.1/, 'off low medium high'],
  ['responses', /^gpt-5\.\d/, 'off low medium high xhigh'],
  ['responses', /^gpt-5/, 'minimal low medium high'],
  ['responses', /^o\d/, 'low medium high'],
  ['messages', /^claude-opus-4-5/, 'low medium high'],
  ['messages', /^claude-(opus|sonnet)-4-6/, 'low medium high max'],
  ['messages', /^claude-(opus-4-[78]|[a-z]+-([5-9]|\d\d)(?!\d))/, 'low medium high xhigh max'],
  ['google', /^gemini-4-(hydrogen|neon)/, 'low medium high xhigh'],
  ['google', /^gemini-3-pro/, 'low high'],
  ['google', /^gemini-3-flash/, 'minimal low medium high'],
  ['google', /^gemini-([3-9]|\d\d)(?!.*image)/, 'low medium high'],
  ['chat', /^grok-4\.6/, 'low medium high xhigh'],
  ['chat', /^grok-4\.5/, 'low medium high'],
  ['chat', /^grok-4\.3/, 'off low medium high'],
  ['chat', /(^|\/)gpt-oss/, 'low medium high'],
]

/** Weakest first; 'off' where it can be told not to think. */
export function effortsOf(format: Format, model: string): readonly string[] {
  const levels = rules.find(([of, fits]) => of === format && fits.test(model))?.[2]
  return levels ? levels.split(' ') : []
}
