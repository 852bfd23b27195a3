import { maskedArguments } from '#core/secrets/commandLine.ts'
import { useKeptText } from '#renderer/foundation/state/useKeptText.ts'
import { type ConnectorKind, splitCommandLine } from './destination.ts'

export interface TypedTarget {
  kind: ConnectorKind
  target: string
}

function hasKey(target: string): boolean {
  const words = splitCommandLine(target)
  return maskedArguments(words).some((word, at) => word !== words[at])
}

/**
 * Where a connector is to lead, for whoever has closed its dialog and comes back. A key may stand in there, and half of one
 * can't be told from other words: so it is kept only when the dialog closes, and only without one.
 */
export function useKeptTarget(field: string) {
  const { text, write, finish } = useKeptText(field)
  const [, kind, target] = /^(command|http|sse) ([\s\S]+)$/.exec(text) ?? []
  return {
    kept: target === undefined ? null : { kind: kind as ConnectorKind, target },
    keep: ({ kind, target }: TypedTarget) => write(target && !hasKey(target) ? `${kind} ${target}` : ''),
    finish: () => finish(text),
  }
}
