/** What the gallery's components show. Sample sentences are English in every language. */
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { CreatureSignal } from '#renderer/vuzez/creature/signal.ts'

/**
 * One shared function, so a component that is handed it gets the same reference at every drawing.
 */
export const doNothing = (): void => {}

/**
 * `themeOptions` is typed by this, so an option with another value doesn't compile until it is
 * added here.
 */
export type Theme = 'dark' | 'light'

/**
 * A function and not a constant, so that the labels are looked up at each call instead of once
 * when the module loads. Each call makes a new array.
 */
export const themeOptions = (): { value: Theme; label: string }[] => [
  { value: 'dark', label: translate('gallery.dark') },
  { value: 'light', label: translate('gallery.light') },
]

/**
 * `SampleSelect` starts with the value 'one', so that value has to stay among these. The values
 * are plain strings here: the compiler won't notice when the two drift apart.
 */
export const permissionOptions = () => [
  { value: 'one', label: translate('permission.ask') },
  { value: 'two', label: translate('permission.auto_review') },
  { value: 'three', label: translate('permission.full_access') },
]

export const people = ['Ada', 'Jonas', 'Mira']
export const shortcuts = ['⌘K', '⇧⌘A', 'esc']

export const GALLERY_PROVIDERS = [
  'OpenAI',
  'Anthropic',
  'Google Gemini',
  'Brellum',
  'OpenRouter',
  'Hugging Face',
  'LM Studio',
  'xAI',
  'Cerebras',
  'Together AI',
  'Fireworks AI',
  'Z.ai',
  'OrcaRouter',
  'StepFun',
  'Novita AI',
  'Mistral AI',
  'Groq',
]

/** What makes the creature take each of its forms. */
export const GALLERY_CREATURE_SIGNALS: Record<string, CreatureSignal> = {
  rest: { act: 'rest' },
  thinking: { act: 'busy', kind: 'thinking' },
  reading: { act: 'busy', kind: 'reading' },
  searching: { act: 'busy', kind: 'searching' },
  editing: { act: 'busy', kind: 'editing' },
  working: { act: 'busy', kind: 'executing' },
  testing: { act: 'busy', kind: 'testing' },
  browsing: { act: 'busy', kind: 'browsing' },
  computer: { act: 'busy', kind: 'computer' },
  remembering: { act: 'busy', kind: 'memory' },
  replying: { act: 'busy', kind: 'responding' },
  delegating: { act: 'group', agents: 3 },
  needs_you: { act: 'needs' },
  done: { act: 'done' },
  blocked: { act: 'hmm', failed: { id: 'gallery', kind: 'testing' } },
}
