import type { MermaidModel } from '#renderer/content/mermaid/model.ts'
import { parseClassDiagram } from './parseClassDiagram.ts'
import { parseErDiagram } from './parseErDiagram.ts'
import { parseFlowchart } from './parseFlowchart.ts'
import { parseSequenceDiagram } from './parseSequenceDiagram.ts'
import { parseState } from './parseState.ts'
import { parseXyChart } from './parseXyChart.ts'
import { Refusal } from './refusal.ts'
import { sourceLines } from './source.ts'

export type MermaidParseResult = { ok: true; diagram: MermaidModel } | { ok: false; error: string }

/** What stands behind the word that names the kind, and the lines below. Throws a `Refusal` at what it can't draw whole. */
type Parser = (header: string, body: readonly string[]) => MermaidModel

const kinds: [header: RegExp, parse: Parser][] = [
  [/^(?:flowchart|graph)(?!\w)(.*)$/i, parseFlowchart],
  [/^sequenceDiagram;?$()/i, parseSequenceDiagram],
  [/^stateDiagram(?:-v2)?;?$()/i, parseState],
  [/^classDiagram(?:-v2)?;?$()/i, parseClassDiagram],
  [/^erDiagram;?$()/i, parseErDiagram],
  [/^xychart(?:-beta)?(?: .*)?$()/i, parseXyChart],
]

/** A diagram with its coordinates; or why there is none, and the source is shown. */
export function parseMermaid(source: string): MermaidParseResult {
  try {
    const [header, ...body] = sourceLines(source)
    if (!header) throw new Refusal('Empty Mermaid source')
    for (const [pattern, parse] of kinds) {
      const rest = pattern.exec(header)?.[1]
      if (rest !== undefined) return { ok: true, diagram: parse(rest.trim(), body) }
    }
    throw new Refusal(`Unsupported Mermaid diagram type: ${header.split(' ')[0]}`)
  } catch (error) {
    return { ok: false, error: error instanceof Refusal ? error.message : 'Failed to parse Mermaid diagram' }
  }
}
