/** The icon of a feature or plugin that has no picture, by what its name speaks of. */
import {
  AgentIcon,
  ArtifactsIcon,
  ConnectorIcon,
  FileTextIcon,
  FolderSearchIcon,
  GitBranchIcon,
  GlobeIcon,
  type Icon,
  MapIcon,
  MemoryIcon,
  PencilIcon,
  PluginsIcon,
  PointerIcon,
  RefreshIcon,
  RoutinesIcon,
  ShieldIcon,
  SkillIcon,
  TerminalIcon,
  ToolIcon,
  VoiceIcon,
} from '#renderer/kit/icons/icons.ts'

/** The first that has a word anywhere in the name. */
const byWord: readonly [words: RegExp, glyph: Icon][] = [
  [/computer/, PointerIcon],
  [/subagent/, AgentIcon],
  [/web[-_ ]search|browser/, GlobeIcon],
  [/agent[-_ ]loop|ralph/, RefreshIcon],
  [/shell|terminal|bash/, TerminalIcon],
  [/mcp|connector/, ConnectorIcon],
  [/team|swarm|agent/, AgentIcon],
  [/voice|speech|audio/, VoiceIcon],
  [/index|marketplace|catalog|store/, PluginsIcon],
  [/auth|guardian|approval|permission|security|shield/, ShieldIcon],
  [/worktree|change[-_]request|pull|git|branch/, GitBranchIcon],
  [/recommend|personal|skill|sparkle/, SkillIcon],
  [/developer|devtools|diagnostic|inspect|tool/, ToolIcon],
  [/translation|cot|language|reasoning/, FolderSearchIcon],
  [/title|rename|following/, PencilIcon],
  [/memory|memories/, MemoryIcon],
  [/routine|schedule|automation/, RoutinesIcon],
  [/artifact|canvas/, ArtifactsIcon],
  [/note|document|pdf|table/, FileTextIcon],
]

/** For all others, so that they can be told apart. */
const others = [MapIcon, FolderSearchIcon, SkillIcon, ToolIcon, GitBranchIcon]

export function featureGlyph(id: string, title?: string | null): Icon {
  const name = `${id} ${title ?? ''}`.toLowerCase()
  let hash = 0
  for (let at = 0; at < id.length; at++) hash = (Math.imul(hash, 31) + id.charCodeAt(at)) >>> 0
  return byWord.find(([words]) => words.test(name))?.[1] ?? others[hash % others.length]!
}
