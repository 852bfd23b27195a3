/**
 * What a call does, in one of the few words by which the Vuzez acts it out. Names come from many sides: our own tools,
 * connectors, agent programs.
 */
import type { ToolStart } from '#engine/agent/provider.ts'

const byName: readonly [name: RegExp, activity: string][] = [
  [/^(?:remember|forget)$/, 'memory'],
  [/^computer/, 'computer'],
  [/browser|fetch/, 'browsing'],
  [/search|\b(?:grep|glob|find)\b/, 'searching'],
  // "Create list" and "mark as read" name what is changed.
  [
    /^(?:(?!\b(?:create|add|update|edit|set|mark|move|rename|archive|delete|remove|clear|send|share)\b).)*\b(?:read|list|get)\b/,
    'reading',
  ],
  [/^think/, 'thinking'],
]

/** "create_thread" and "readFile" → "create thread" and "read file" */
const wordsOf = (name: string) => name.replace(/([a-z])(?=[A-Z])|_/g, '$1 ').toLowerCase()

const testPrograms = /(?:^|[\s/])(?:pytest|unittest|vitest|jest|mocha|ava|rspec|phpunit|ctest|tox)(?=\s|$)/
/** "npm run test:unit", "node --test", "go test ./..." */
const testCommands =
  /(?:^|[\s/])(?:npm|pnpm|yarn|bun|node|deno|go|cargo|dotnet|swift|mix|flutter|dart|make|rake|gradlew?|mvnw?|bazel)\s(?:[^;&|]*[\s-])?tests?(?=[\s:]|$)/

export function activityOf({ kind, name, input }: Pick<ToolStart, 'kind' | 'name' | 'input'>): string {
  if (kind === 'file_change') return 'editing'
  if (kind === 'tool_call') return byName.find(([pattern]) => pattern.test(wordsOf(name)))?.[1] ?? 'executing'
  const command = String(input.command)
  return testPrograms.test(command) || testCommands.test(command) ? 'testing' : 'executing'
}
