/** Which agent programs there are: those that the person's settings file names, and those that speak the protocol themselves. */
import type { FileSettings } from '#engine/settings/file.ts'

export interface ProgramEntry {
  readonly id: string
  readonly name: string
  /** The program, by its name or its full path, and its words. */
  readonly command: readonly [string, ...string[]]
  /** The person has named it in their settings file. */
  readonly custom: boolean
}

const known: readonly Omit<ProgramEntry, 'custom'>[] = [
  { id: 'opencode', name: 'OpenCode', command: ['opencode', 'acp'] },
  { id: 'copilot', name: 'GitHub Copilot', command: ['copilot', '--acp'] },
  { id: 'qwen', name: 'Qwen Code', command: ['qwen', '--acp'] },
  { id: 'kimi', name: 'Kimi', command: ['kimi', 'acp'] },
]

export function programsIn({ agents }: Pick<FileSettings, 'agents'>): ProgramEntry[] {
  const own = [...agents].map(([id, { name, command }]) => {
    const usual = known.find((one) => one.id === id)
    return { id, name: name ?? usual?.name ?? id, command, custom: true }
  })
  return [...own, ...known.filter(({ id }) => !agents.has(id)).map((one) => ({ ...one, custom: false }))]
}
