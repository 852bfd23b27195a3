/** What stands for a party whose logo the application doesn't have. */
import {
  Bird,
  Blocks,
  Bot,
  Box,
  Cable,
  CodeXml,
  Cpu,
  Factory,
  GitBranch,
  HardDrive,
  MessageSquare,
  Monitor,
  MousePointer2,
  Plug,
  Repeat2,
  Rocket,
  Sparkles,
  Wrench,
  Zap,
} from 'lucide-react'
import { type Icon, icon } from '#renderer/kit/icons/icon.tsx'

export type BrandKind =
  'model' | 'model-local' | 'endpoint' | 'agent' | 'connector' | 'plugin' | 'channel' | 'git' | 'os'

/**
 * One icon for both tables, so a local provider looks the same whether its name or its kind
 * decides.
 */
const localModel = icon(HardDrive)

export const BRAND_KIND_GLYPHS: Record<BrandKind, Icon> = {
  model: icon(Cpu),
  'model-local': localModel,
  endpoint: icon(Cable),
  agent: icon(Bot),
  connector: icon(Plug),
  plugin: icon(Blocks),
  channel: icon(MessageSquare),
  git: icon(GitBranch),
  os: icon(Monitor),
}

/** The first group counts, of which a word occurs anywhere in the name. */
const byName: readonly [words: string[], glyph: Icon][] = [
  [['antigravity'], icon(Rocket)],
  [['opencode'], icon(CodeXml)],
  [['qoder', 'droid', 'factory'], icon(Factory)],
  [['qwen', 'dashscope'], icon(Sparkles)],
  [['devin'], icon(Wrench)],
  [['cursor', 'windsurf', 'zed', 'trae'], icon(MousePointer2)],
  [['amp', 'groq', 'warp'], icon(Zap)],
  [['goose', 'roo', 'cline'], icon(Bird)],
  [['aider', 'continue', 'auggie', 'augment'], icon(Repeat2)],
  [['ollama', 'vllm', 'sglang'], localModel],
]

/**
 * The name goes before the kind: " OLLAMA" with kind "agent" becomes "ollama" and gets the icon of
 * local models. Words also match inside longer ones, so "Sample" falls under "amp". "OpenCode Zed"
 * fits two groups, and the earlier one wins, which makes the order of `byName` matter.
 */
export function brandFallbackGlyph(name: string, kind: BrandKind): Icon {
  const plain = name.trim().toLowerCase()
  const group = byName.find(([words]) => words.some((word) => plain.includes(word)))
  return group?.[1] ?? BRAND_KIND_GLYPHS[kind] ?? unknown
}

/**
 * Stands below the function that uses it, which works because it is read at the call, when the
 * module has been run through.
 */
const unknown = icon(Box)

/**
 * Compared with the whole name, trimmed and in lower case, unlike the words for glyphs, which
 * match any part.
 */
const LOCAL_MODEL_PROVIDERS = new Set(['ollama', 'vllm', 'sglang', 'lmstudio', 'lm-studio'])
const ENDPOINT_PROVIDERS = new Set(['openai', 'custom'])

/** Which mark a provider of models gets: the first of its names that says something decides. */
export function brandKindOf(...ids: (string | null | undefined)[]): BrandKind {
  // Null, undefined and empty names match neither set and are passed over, as is a name like
  // "anthropic": with "anthropic", " OLLAMA " the second decides.
  for (const id of ids) {
    const plain = id?.trim().toLowerCase() ?? ''
    if (LOCAL_MODEL_PROVIDERS.has(plain)) return 'model-local'
    if (ENDPOINT_PROVIDERS.has(plain)) return 'endpoint'
  }
  return 'model'
}
